/** Puts the host's script into every frame of a page, also those of other sites, and hears what it says. */
import type { DevTools, Session } from "../devtools.ts";
import { runScript } from "../own-page.ts";
import { ANSWERS, refuseOtherPrograms } from "./answers.ts";
import { forgetLogged } from "./console.ts";
import { type FrameScript, type FromFrame, WEB_BINDING, WORLD } from "./messages.ts";

/** The host's script in one document. A call fails once that document is gone. */
export type Frame = <Name extends keyof FrameScript>(
  name: Name,
  ...values: Parameters<FrameScript[Name]>
) => Promise<ReturnType<FrameScript[Name]>>;

export interface FrameParts {
  tools: DevTools;
  /** The script, as text. */
  script: string;
  /** The browser shows the page in a window, with its lists, its pointer and its caret. */
  isDrawnByBrowser: boolean;
  heard(message: FromFrame, frame: Frame): void;
  /** A page has asked for a window, after a click or a key. Without one, the browser refuses by itself. */
  windowRequested(url: string, features: string[]): void;
  chooseFiles(options: { kind: "file" | "folder"; multiple: boolean }): Promise<string[]>;
}

export interface Frames {
  /** Whether this is an inner frame of the page. */
  has(frameId: string): boolean;
  /** The sessions of the inner frames with a process of their own, an outer one before those in it. */
  sessions(): Session[];
  /** The ids of the page's frames with a process of their own, without those in them. */
  foreign(): string[];
  /** Resolves once the page may load. */
  readonly ready: Promise<unknown>;
  release(): void;
}

export function followFrames(page: Session, parts: FrameParts): Frames {
  const { tools, script, isDrawnByBrowser, heard, windowRequested, chooseFiles } = parts;
  const frameIds = new Set<string>();
  const sessions = new Set<string>();
  /** The page's own among them, and their frames. */
  const foreign = new Map<string, string>();
  const source = `{${script}; globalThis.frame = script.start((news) => ${WEB_BINDING}(JSON.stringify(news)), ${isDrawnByBrowser})}`;

  function prepare(session: Session): Promise<unknown> {
    /**
     * Each script context's unique id, by its number. A document in another process counts from the start
     * again, so the number alone could mean a later context.
     */
    const uniqueIds = new Map<number, string>();
    session.on("Runtime.executionContextCreated", ({ context: { id, uniqueId } }) =>
      uniqueIds.set(id, uniqueId),
    );
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
      uniqueIds.delete(executionContextId),
    );
    session.on("Runtime.executionContextsCleared", () => uniqueIds.clear());
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const uniqueContextId = uniqueIds.get(executionContextId) ?? "";
      const frame = (call: string, ...values: unknown[]) =>
        runScript(session, `globalThis.frame.${call}(...${JSON.stringify(values)})`, {
          uniqueContextId,
          userGesture: false,
        });
      if (name === WEB_BINDING) heard(JSON.parse(payload), frame as Frame);
    });
    forgetLogged(session);
    session.on("Page.windowOpen", ({ url, windowFeatures, userGesture }) => {
      if (userGesture) windowRequested(url, windowFeatures);
    });
    session.on("Page.frameAttached", ({ frameId }) => frameIds.add(frameId));
    session.on(
      "Page.frameDetached",
      ({ frameId, reason }) => reason === "remove" && frameIds.delete(frameId),
    );
    session.on("Page.fileChooserOpened", (chooser) => void upload(session, chooser).catch(() => {}));
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const inner = tools.session(sessionId);
      sessions.add(sessionId);
      if (session === page) foreign.set(sessionId, targetInfo.targetId);
      refuseOtherPrograms(inner);
      // A frame may be gone before it answers. Its commands are carried out in order, so nothing waits for them.
      void Promise.allSettled([
        prepare(inner),
        inner.send("Fetch.enable", { patterns: [ANSWERS] }),
        inner.send("Runtime.runIfWaitingForDebugger"),
      ]);
    });
    session.on("Target.detachedFromTarget", ({ sessionId }) => {
      sessions.delete(sessionId);
      foreign.delete(sessionId);
      tools.forget(sessionId);
    });
    const innerFrames = {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    };
    return Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: WEB_BINDING, executionContextName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source,
        worldName: WORLD,
        runImmediately: true,
      }),
      session.send("Page.setInterceptFileChooserDialog", { enabled: true }),
      session.send("Target.setAutoAttach", innerFrames),
    ]);
  }

  async function upload(session: Session, { mode, backendNodeId }: { mode: string; backendNodeId?: number }) {
    if (!backendNodeId) return;
    const { node } = await session.send("DOM.describeNode", { backendNodeId });
    const kind = node.attributes.includes("webkitdirectory") ? "folder" : "file";
    const files = await chooseFiles({ kind, multiple: kind === "file" && mode === "selectMultiple" });
    if (files.length > 0) await session.send("DOM.setFileInputFiles", { files, backendNodeId });
  }

  return {
    has: (frameId) => frameIds.has(frameId),
    sessions: () => [...sessions].map(tools.session),
    foreign: () => [...foreign.values()],
    ready: prepare(page),
    release() {
      for (const id of sessions) tools.forget(id);
    },
  };
}
