/** The browser tool's hold on one tab: its DevTools session, and what that has told of the page. */
import { setTimeout as sleep } from "node:timers/promises";
import type { WebViewDevTools } from "../../../platform/web-view.ts";
import { systemClock, within } from "../../base/clock.ts";
import type { AgentPage } from "../../preview/index.ts";
import { clip, quoted } from "../outline/clip.ts";

/** Its message is written for the agent, and shown to it unchanged. */
export class StepError extends Error {}

// biome-ignore lint/suspicious/noExplicitAny: the protocol has hundreds of shapes; callers name the fields they read
export type Answer = any;

export interface PageError {
  kind: "console" | "warning" | "exception" | "request" | "alert";
  text: string;
}

/** A frame of another site runs in a process of its own, and has node ids of its own. */
export interface ForeignFrame {
  session: string;
  /** Stands in the frame's refs. No other frame ever gets it, so refs stay true from one read to the next. */
  number: number;
}

const COMMAND_LIMIT_MS = 10_000;
const LOAD_LIMIT_MS = 15_000;
const STILL_LOADING = `the page was still loading after ${LOAD_LIMIT_MS / 1000} s`;
const QUIET_MS = 150;
const MOST_QUIET_WAIT_MS = 1000;
/** A request that lasts longer is a long poll, and no part of the page's loading. */
const LONG_REQUEST_MS = 5000;
const PROBE_MS = 150;
const MAX_ERRORS = 50;
const DOMAINS = {
  Page: {},
  Runtime: {},
  Log: {},
  DOM: {},
  // Nobody reads what the page's requests were answered, and its process would keep up to 100 MB of it.
  Network: { maxTotalBufferSize: 0, maxResourceBufferSize: 0 },
};
const ENDLESS = /^(?:WebSocket|EventSource|Ping)$/;
/** The browser's name for the elements that steps hold. */
export const HELD = "held";

export async function withLimit<Value>(work: Promise<Value>, ms: number, what: string): Promise<Value> {
  const late = Symbol("late");
  const result = await within(systemClock, ms, work, late);
  if (result === late) throw new StepError(`${what} took longer than ${Math.round(ms / 1000)} s`);
  return result as Value;
}

export class TabSession {
  readonly page: AgentPage;
  /** The frames of other sites, by their ids. */
  readonly frames = new Map<string, ForeignFrame>();
  lastOutline: string[] | null = null;
  /** What the agent was last told of this document. In the next document a ref may mean something else. */
  linesRead: string[] = [];
  /** The file input for which the page has asked to open a chooser. */
  chooser: { node: number; session: string } | null = null;

  /** Whether an agent is at work in the tab. Then the page's messages are for it, else for the user. */
  isAgentsTurn = () => false;
  /** The address for which the page has asked for a new tab, which is then the user's. */
  openedAside = "";

  /** Runs in the page, see `pages/other-sites/agent-browser/in-page.ts`. */
  readonly #script: string;
  readonly #frameNumbers = new Map<string, number>();
  /** What the page is loading, and since when. */
  readonly #requests = new Map<string, number>();
  #tools: WebViewDevTools | null = null;
  #connecting: Promise<void> | null = null;
  #errors: PageError[] = [];
  #committedAt = 0;
  #readyAt = 0;
  /** When the page last moved within its document, as to a heading. */
  #movedAt = 0;
  /** What the page asks the user, who alone may answer. Until then it does nothing else. */
  #question = "";
  /** What refuses each command that the page hasn't answered yet. */
  readonly #refusals = new Set<(reason: StepError) => void>();
  /** The steps that may hold elements just now. */
  #holding = 0;

  constructor(page: AgentPage, script: string) {
    this.page = page;
    this.#script = script;
  }

  /** Connects at first, and again when the browser had to replace the page. Answers whether it did. */
  async attach(): Promise<boolean> {
    if (this.#tools?.isOpen() && !this.#connecting) return false;
    this.#connecting ??= this.#connect().finally(() => {
      this.#connecting = null;
    });
    await this.#connecting;
    return true;
  }

  async #connect(): Promise<void> {
    if (!this.page.isOpen()) throw new StepError("the tab was closed");
    const opened = this.page.view.openDevTools().catch((error) => {
      throw new StepError(`the tab could not be controlled (${error.message})`);
    });
    this.#tools = await withLimit(opened, LOAD_LIMIT_MS, "the first page");
    this.frames.clear();
    this.#requests.clear();
    this.linesRead = [];
    this.#question = "";
    this.#listen();
    await this.#enable();
    await this.#tools.followFrames({
      came: (frame, session) => this.#frameCame(frame, session),
      gone: (session) => this.#frameGone(session),
    });
  }

  #enable(session?: string): Promise<unknown> {
    const enable = ([domain, options]: [string, object]) => this.send(`${domain}.enable`, options, session);
    return Promise.all(Object.entries(DOMAINS).map(enable));
  }

  async send(method: string, parameters = {}, session?: string): Promise<Answer> {
    if (!this.#tools?.isOpen() || !this.page.isOpen()) throw new StepError("the tab was closed");
    if (this.#question) throw this.#questionError();
    const { promise, resolve, reject } = Promise.withResolvers<Answer>();
    this.#refusals.add(reject);
    this.#tools.send(method, parameters, session || undefined).then(resolve, reject);
    return withLimit(promise, COMMAND_LIMIT_MS, method).finally(() => this.#refusals.delete(reject));
  }

  /**
   * Runs a step, and lets go of its elements after it. Otherwise the page would keep each of them in its memory until it
   * loads anew, with all that stood around it.
   */
  async hold<Value>(step: () => Promise<Value>): Promise<Value> {
    this.#holding++;
    try {
      return await step();
    } finally {
      this.#holding--;
      const sessions =
        this.#holding > 0 ? [] : ["", ...[...this.frames.values()].map(({ session }) => session)];
      for (const session of sessions)
        this.send("Runtime.releaseObjectGroup", { objectGroup: HELD }, session).catch(() => {});
    }
  }

  /** Calls a function of the script in the main page. */
  async run<Value>(name: string, ...values: unknown[]): Promise<Value> {
    return this.evaluate(this.#call(name, JSON.stringify(values).slice(1, -1)));
  }

  /** Calls a function in the page and in each frame of another site. A frame that has gone is left out. */
  async runInFrames<Value>(name: string, ...values: unknown[]): Promise<Value[]> {
    const expression = this.#call(name, JSON.stringify(values).slice(1, -1));
    const frames = [...this.frames.values()].map(({ session }) => this.evaluate(expression, session));
    const inFrames = Promise.allSettled(frames);
    const inPage: Value = await this.evaluate(expression);
    return [
      inPage,
      ...(await inFrames).flatMap((answer) => (answer.status === "fulfilled" ? [answer.value] : [])),
    ];
  }

  async evaluate(expression: string, session?: string): Promise<Answer> {
    const asked = { expression, returnByValue: true };
    const { result, exceptionDetails } = await this.send("Runtime.evaluate", asked, session);
    if (exceptionDetails) throw new StepError(clip(thrownIn(exceptionDetails), 300));
    return result.value;
  }

  /** The element itself, or the text that says why there is none. */
  async findElement(...values: unknown[]): Promise<{ objectId?: string; value?: string } | null> {
    const expression = this.#call("pickElement", JSON.stringify(values).slice(1, -1));
    const { result, exceptionDetails } = await this.send("Runtime.evaluate", { expression });
    return exceptionDetails ? null : result;
  }

  /** Calls a function of the script on an element, in that element's own frame. */
  async callOn(element: PageElement, name: string, ...values: object[]): Promise<Answer> {
    const { result, exceptionDetails } = await this.send(
      "Runtime.callFunctionOn",
      {
        objectId: element.objectId,
        functionDeclaration: `function (...values) { return ${this.#call(name, "this, ...values")} }`,
        arguments: values,
        returnByValue: true,
        awaitPromise: true,
      },
      element.session,
    );
    if (exceptionDetails) throw new StepError(clip(thrownIn(exceptionDetails), 300));
    return result.value;
  }

  /**
   * Calls a function of the script that goes on watching the element. The function that this answers ends the
   * watch and tells what was seen, or null when the page has gone in the meantime.
   */
  async watch(element: PageElement, name: string): Promise<() => Promise<string | undefined | null>> {
    const call = async (objectId: string, body: string, returnByValue: boolean) => {
      const functionDeclaration = `function () { return ${body} }`;
      const asked = { objectId, functionDeclaration, returnByValue };
      return (await this.send("Runtime.callFunctionOn", asked, element.session)).result;
    };
    const { objectId } = await call(element.objectId, this.#call(name, "this"), false);
    return () =>
      call(objectId, "this.end()", true).then(
        ({ value }) => value,
        () => null,
      );
  }

  #call(name: string, values: string): string {
    return `(() => { ${this.#script}; return script.${name} })()(${values})`;
  }

  /** The errors since the last call. */
  takeErrors(): PageError[] {
    const errors = this.#errors;
    this.#errors = [];
    return errors;
  }

  scale = () => this.#tools?.scale() ?? 1;
  layOut = (layout: Parameters<WebViewDevTools["layOut"]>[0]) => this.#tools?.layOut(layout);
  capture = () => this.#tools?.capture();
  /** An animated page that nobody watches should cost nothing while its agent does something else. */
  keepDrawing = (on: boolean) => this.#tools?.isOpen() && this.#tools.keepDrawing(on);

  /** Answers the browser's reason when the page can't load, else an empty text. */
  async load(url: string): Promise<string> {
    const begun = Promise.withResolvers<void>();
    const loading = this.page.load(url, begun.resolve);
    // For a first page the browser may have to start, which is no part of the page's time.
    await Promise.race([begun.promise, loading]);
    const problem = await within(systemClock, LOAD_LIMIT_MS, loading, null);
    if (problem !== null) return problem;
    // The present page answers nothing while it waits for its next document, so the load is given up.
    this.page.view.stop();
    throw new StepError(STILL_LOADING);
  }

  /** Waits until the page has begun to go elsewhere, for a step that sends it there. */
  async untilNavigating(since: number): Promise<void> {
    const hasBegun = () =>
      this.page.view.state().loading || Math.max(this.#committedAt, this.#movedAt) >= since;
    while (!hasBegun() && Date.now() - since < MOST_QUIET_WAIT_MS) await sleep(10);
  }

  /**
   * Waits until a person could use the page, and it has stopped asking for things. The full load comes seconds later
   * on a heavy page. A load that began before the session did is `unseen`: nothing has told of it.
   */
  async settle(since: number, { unseen = false } = {}): Promise<void> {
    await sleep(40);
    let probedAt = 0;
    while (this.page.view.state().loading && this.#readyAt < since) {
      if (!this.page.isOpen()) throw new StepError("the tab was closed");
      if (this.#question) throw this.#questionError();
      if (Date.now() - since > LOAD_LIMIT_MS) {
        if (this.#committedAt < since) this.page.view.stop();
        throw new StepError(STILL_LOADING);
      }
      // The old page still reads as complete until the new one has come.
      if ((unseen || this.#committedAt >= since) && Date.now() - probedAt > PROBE_MS) {
        probedAt = Date.now();
        const found = await this.run<{ state: string; url: string }>("whereItIs").catch(() => null);
        if (found && found.state !== "loading" && !/^(?:about:blank.*)?$/.test(found.url)) break;
      }
      await sleep(25);
    }

    const quietFrom = Date.now();
    for (let busyAt = quietFrom; Date.now() - quietFrom < MOST_QUIET_WAIT_MS; await sleep(25)) {
      const now = Date.now();
      for (const [id, startedAt] of this.#requests)
        if (now - startedAt > LONG_REQUEST_MS) this.#requests.delete(id);
      if (this.#requests.size > 0) busyAt = now;
      else if (now - busyAt >= QUIET_MS) return;
    }
  }

  #frameCame(frame: string, session: string): void {
    const number = this.#frameNumbers.get(frame) ?? this.#frameNumbers.size + 1;
    this.#frameNumbers.set(frame, number);
    this.frames.set(frame, { session, number });
    this.#listenTo(session);
    this.#enable(session).catch(() => {});
  }

  #frameGone(gone: string): void {
    for (const [frame, { session }] of this.frames) if (session === gone) this.frames.delete(frame);
  }

  #listen(): void {
    const onPage = (method: string, listener: (event: Answer) => void) => this.#tools!.on(method, listener);
    onPage("Page.navigatedWithinDocument", () => {
      this.#movedAt = Date.now();
    });
    onPage("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      // The old document's requests will never be reported as finished.
      this.#requests.clear();
      this.linesRead = [];
      this.#committedAt = Date.now();
    });
    onPage("Page.domContentEventFired", () => {
      this.#readyAt = Date.now();
    });
    // The user is told of it, and for the agent the click has worked.
    onPage("Page.downloadWillBegin", ({ suggestedFilename: name }) =>
      this.#note("request", `${name} was not saved: downloads are blocked in the preview`),
    );
    onPage("Page.javascriptDialogOpening", ({ type, message }) => this.#asked(type, message));
    onPage("Page.javascriptDialogClosed", () => {
      this.#question = "";
    });
    this.#listenTo("");
  }

  /** Listens to the events that count from the page and from its frames alike. */
  #listenTo(session: string): void {
    const on = (method: string, listener: (event: Answer) => void) =>
      this.#tools!.on(method, listener, session || undefined);
    on("Page.windowOpen", ({ url }) => {
      this.openedAside = url;
    });
    on("Page.fileChooserOpened", ({ backendNodeId = 0 }) => {
      this.chooser = { node: backendNodeId, session };
    });
    on("Network.requestWillBeSent", ({ requestId, type }) => {
      if (!ENDLESS.test(type)) this.#requests.set(requestId, Date.now());
    });
    on("Network.loadingFinished", ({ requestId }) => this.#requests.delete(requestId));
    on("Network.loadingFailed", ({ requestId, canceled, type, errorText }) => {
      this.#requests.delete(requestId);
      if (!canceled && type !== "Ping")
        this.#note("request", `${errorText || "failed"} (${type || "request"})`);
    });
    on("Network.responseReceived", ({ response: { status, url } }) => {
      if (status >= 400) this.#note("request", `${status} ${url}`);
    });
    on("Runtime.consoleAPICalled", ({ type, args }) => {
      if (!/^(?:error|assert|warning)$/.test(type)) return;
      const words = args.map((arg: Answer) => ("value" in arg ? arg.value : (arg.description ?? "")));
      this.#note(type === "warning" ? "warning" : "console", words.join(" "));
    });
    on("Runtime.exceptionThrown", ({ exceptionDetails }) =>
      this.#note("exception", thrownIn(exceptionDetails)),
    );
    on("Log.entryAdded", ({ entry: { level, text, url } }) => {
      if (level === "error") this.#note("console", text + (url ? ` (${url})` : ""));
    });
  }

  #note(kind: PageError["kind"], text: string): void {
    this.#errors = [...this.#errors, { kind, text: clip(text, 300) }].slice(-MAX_ERRORS);
  }

  /**
   * A page stands still while it shows a dialog. An agent's message box is closed for it, and a page that
   * asks whether to leave may go, since the agent sent it away. Every other question is the user's to answer.
   */
  #asked(type: string, message: string): void {
    if (this.isAgentsTurn() && (type === "alert" || type === "beforeunload")) {
      if (type === "alert") this.#note("alert", message);
      this.#tools?.send("Page.handleJavaScriptDialog", { accept: true }).catch(() => {});
      return;
    }
    this.#question = message || type;
    for (const refuse of this.#refusals) refuse(this.#questionError());
  }

  #questionError(): StepError {
    return new StepError(
      `the page asks ${quoted(this.#question)}; only the user can answer that, in the tab`,
    );
  }
}

export interface PageElement {
  objectId: string;
  /** The DevTools session of its frame; empty for the page itself. */
  session: string;
}

function thrownIn({ exception, text }: Answer): string {
  return exception?.description ?? text ?? "exception";
}
