/**
 * One page of the browser that draws one window of the app. It keeps the picture the host last asked for, tells apart
 * the frames in it, and passes on what their scripts say. When its process dies it starts again by itself, empty.
 */
import type { ConsoleMessage } from "../desktop.ts";
import { Signal } from "../signal.ts";
import { IGNORE_INPUT_WHILE_EMPTY } from "./blank-page.ts";
import type { Session } from "./devtools.ts";
import {
  BINDING,
  type DrawnWindow,
  type EditCommand,
  type FromWindow,
  HANDSHAKE,
  type ToWindow,
} from "./messages.ts";
import type { Origin } from "./origin.ts";
import { openOwnPage, runScript, serveOrigin } from "./own-page.ts";

/** A script's context in one frame, as the browser names it. */
export interface Context {
  id: number;
  frame: string;
  isPagesOwn: boolean;
}

export interface SurfaceParts {
  session: Session;
  origin: Origin;
  /** The script that draws the stacked pages, as text. */
  windowScript: string;
  /** The window's colour until it is first drawn. */
  background: string;
  /** The language of dates and times. */
  locale: string;
}

export interface Surface {
  readonly session: Session;
  /** Makes the script ready for the next load of that frame; answers what `removeScript` takes. */
  addScript(source: string): Promise<string>;
  removeScript(script: string): void;
  draw(picture: DrawnWindow): void;
  /** Says something to the script that draws the window. */
  post(message: ToWindow): void;
  hasFocus(): Promise<boolean>;
  /** Acts on the text field that has the keyboard. */
  edit(command: EditCommand): void;

  readonly onMessage: Signal<[context: Context, text: string]>;
  readonly onHandshake: Signal<[context: Context, page: string]>;
  readonly onConsole: Signal<[context: Context, message: ConsoleMessage]>;
  readonly onFrame: Signal<[frame: string, name: string, url: string]>;
  readonly onWindow: Signal<[message: FromWindow]>;
  /** A page wanted to go to another site, in its own place or in a new window. */
  readonly onLink: Signal<[url: string]>;
  /** All frames are gone: the process died, or somebody loaded this page anew. It comes back by itself. */
  readonly onLost: Signal<[how: "crashed" | "reloaded"]>;
  /** After a crash: the script that draws the window runs again and knows nothing but the picture. */
  readonly onRestarted: Signal;
}

export async function openSurface({
  session,
  origin,
  windowScript,
  background,
  locale,
}: SurfaceParts): Promise<Surface> {
  const contexts = new Map<number, Context>();
  const signals = {
    onMessage: new Signal<[Context, string]>(),
    onHandshake: new Signal<[Context, string]>(),
    onConsole: new Signal<[Context, ConsoleMessage]>(),
    onFrame: new Signal<[string, string, string]>(),
    onWindow: new Signal<[FromWindow]>(),
    onLink: new Signal<[string]>(),
    onLost: new Signal<["crashed" | "reloaded"]>(),
    onRestarted: new Signal(),
  };
  let topFrame = "";
  let script = "";
  let loading = true;
  let picture: DrawnWindow | null = null;

  session.on("Runtime.executionContextCreated", ({ context }) => {
    contexts.set(context.id, {
      id: context.id,
      frame: context.auxData.frameId,
      isPagesOwn: context.auxData.isDefault,
    });
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
    contexts.delete(executionContextId),
  );
  session.on("Runtime.executionContextsCleared", () => contexts.clear());
  session.on("Runtime.bindingCalled", ({ executionContextId, payload }) => {
    const context = contexts.get(executionContextId);
    if (context?.frame === topFrame) signals.onWindow.emit(JSON.parse(payload));
    else if (context?.isPagesOwn) signals.onMessage.emit(context, payload);
  });
  session.on("Runtime.consoleAPICalled", (call) => {
    const context = contexts.get(call.executionContextId);
    if (!context) return;
    if (call.args[0]?.value === HANDSHAKE) signals.onHandshake.emit(context, call.args[1]?.objectId);
    else signals.onConsole.emit(context, consoleMessage(call));
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id === topFrame && !loading) void startAgain("reloaded");
    if (frame.parentId === topFrame) signals.onFrame.emit(frame.id, frame.name ?? "", frame.url);
  });
  session.on("Page.windowOpen", ({ url }) => signals.onLink.emit(url));
  session.on("Inspector.targetCrashed", () => void startAgain("crashed"));

  async function startAgain(how: "crashed" | "reloaded"): Promise<void> {
    loading = true;
    contexts.clear();
    signals.onLost.emit(how);
    try {
      await load();
    } catch {
      // The browser itself is ending, and the window opens anew when it is back.
      return;
    }
    if (picture) draw(picture);
    signals.onRestarted.emit();
  }

  async function load(): Promise<void> {
    topFrame = await openOwnPage(session, { locale, background: picture?.background ?? background });
    const world = await session.send("Page.createIsolatedWorld", {
      frameId: topFrame,
      worldName: "tamsel window",
    });
    const { result } = await session.send("Runtime.evaluate", {
      contextId: world.executionContextId,
      expression: `(() => {${windowScript}; return script.start((message) => ${BINDING}(JSON.stringify(message)))})()`,
    });
    script = result.objectId;
    // Nothing lies behind this page that a user could go back to.
    session.send("Page.resetNavigationHistory").catch(() => {});
    loading = false;
  }

  function post(message: ToWindow): void {
    session
      .send("Runtime.callFunctionOn", {
        objectId: script,
        functionDeclaration: "function (message) { this.receive(message) }",
        arguments: [{ value: message }],
      })
      // A window that is closing or starting again gets the whole picture anew.
      .catch(() => {});
  }

  function draw(next: DrawnWindow): void {
    picture = next;
    post({ kind: "draw", picture });
  }

  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: BINDING }),
    serveOrigin(session, origin, (url) => signals.onLink.emit(url)),
    // Frames inside app pages have no business with the host.
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: `if (parent !== top || parent === self) delete self.${BINDING}; ${IGNORE_INPUT_WHILE_EMPTY}`,
    }),
    load(),
  ]);

  return {
    session,
    ...signals,
    async addScript(source) {
      const { identifier } = await session.send("Page.addScriptToEvaluateOnNewDocument", { source });
      return identifier;
    },
    removeScript: (identifier) =>
      void session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier }).catch(() => {}),
    draw,
    post,
    edit: (command) =>
      void session
        .send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] })
        .catch(() => {}),
    hasFocus: async () => (await runScript(session, "document.hasFocus()")) === true,
  };
}

const LEVELS: Record<string, ConsoleMessage["level"]> = {
  error: "error",
  assert: "error",
  warning: "warning",
  debug: "debug",
};

// biome-ignore lint/suspicious/noExplicitAny: the protocol's own record
function consoleMessage({ type, args, stackTrace }: any): ConsoleMessage {
  const [place] = stackTrace?.callFrames ?? [];
  return {
    level: LEVELS[type] ?? "info",
    message: args
      .map((arg: { value?: unknown; description?: string }) => arg.description ?? String(arg.value))
      .join(" "),
    lineNumber: (place?.lineNumber ?? -1) + 1,
    sourceId: place?.url ?? "",
  };
}
