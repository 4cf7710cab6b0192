/** Follows where a page is, and keeps it from going where its owner forbids. */
import { realpathSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { WebProxy, WebViewOwner, WebViewState } from "../../web-view.ts";
import { runScript } from "../own-page.ts";
import { ANSWERS, isAnswer, refuseOtherPrograms } from "./answers.ts";
import type { Target } from "./store-browser.ts";

export const NOWHERE: WebViewState = {
  url: "",
  title: "",
  loading: false,
  canGoBack: false,
  canGoForward: false,
  isFormsAnswer: false,
};

/**
 * The browser's own error page is the only place where it says why a load failed. It writes "net::" before the code of a
 * bad certificate.
 */
const ERROR_CODE = `document.querySelector(".error-code, #error-code")?.textContent.trim().replace("net::", "") ?? ""`;

/** A script that resolves two frames later. By then, what the page was told before is on the screen. */
export const TWO_FRAMES = "new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))";
/** A page may hang right after its first paint. */
const LONGEST_FRAMES_MS = 300;
/** Going to another place in a document takes no time, unless the page hangs. */
const LONGEST_MOVE_MS = 5000;

export type Navigation = ReturnType<typeof followNavigation>;

export function followNavigation(
  { id, session, window }: Target,
  owner: WebViewOwner,
  proxy: (() => WebProxy | undefined) | undefined,
  /** Called when a server has redirected the page to another program's address. The page stays. */
  leadsOut: (url: string) => void,
) {
  let isRefused = false;
  /** The browser asks the user for a password. The error page under its question is no failed load. */
  let asksForPassword = false;
  const state = { ...NOWHERE };
  let history: { id: number; url: string; title: string }[] = [];
  let place = 0;
  /** The address that the app itself asked for. */
  let asked = "";
  let hasFailed = false;
  let isLeaving = false;
  /** Until the first address is fetched, what loads is the blank page that every new one begins as. */
  let isBlank = true;
  /** The document that the page is at, and the last one that a form has asked for. */
  let loader = "";
  let formsLoader = "";
  let move = Promise.withResolvers<void>();
  const { promise: isPainted, resolve: painted } = Promise.withResolvers<void>();
  const quietly = (method: string, parameters = {}) => void session.send(method, parameters).catch(() => {});

  async function refresh(): Promise<void> {
    try {
      // The blank page is nothing to go back to.
      if (history.length === 0 && state.url) await session.send("Page.resetNavigationHistory");
      const { entries, currentIndex } = await session.send("Page.getNavigationHistory");
      if (state.url) [history, place] = [entries, currentIndex];
    } catch {
      // This fails while the page is between two documents. The next one is reported too.
    }
    const title = history[place]?.title ?? "";
    Object.assign(state, { title, canGoBack: place > 0, canGoForward: place < history.length - 1 });
    owner.changed();
  }

  async function reportFailure(): Promise<void> {
    const description = await runScript(session, ERROR_CODE).catch(() => "");
    if (hasFailed && !state.loading) owner.loadFailed(String(description));
  }

  const onTopFrame = (method: string, listener: (event: { url: string }) => void) =>
    session.on(method, (event) => event.frameId === id && listener(event));

  onTopFrame("Page.frameStartedLoading", () => {
    state.loading = true;
    owner.loadStarted();
  });
  onTopFrame("Page.frameStoppedLoading", async () => {
    if (isBlank) return;
    state.loading = false;
    isLeaving = false;
    isRefused = false;
    await refresh();
    if (hasFailed) await reportFailure();
  });
  onTopFrame("Page.frameStartedNavigating", () => {
    isLeaving = true;
  });
  onTopFrame("Page.navigatedWithinDocument", ({ url }) => {
    move.resolve();
    move = Promise.withResolvers();
    if (isBlank) return;
    state.url = url;
    void refresh();
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== id || (frame.url === "about:blank" && !state.url)) return;
    isLeaving = false;
    isBlank = false;
    loader = frame.loaderId;
    state.isFormsAnswer = loader === formsLoader;
    hasFailed = Boolean(frame.unreachableUrl) && !asksForPassword;
    asksForPassword = false;
    state.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    void refresh();
  });

  session.on("Page.lifecycleEvent", async ({ frameId, loaderId, name }) => {
    if (frameId !== id || (name !== "firstPaint" && (name !== "load" || loaderId !== loader))) return;
    // What is painted comes to the window with the frame after the next.
    const drawn = session.send("Runtime.evaluate", { expression: TWO_FRAMES, awaitPromise: true });
    await Promise.race([drawn.catch(() => {}), sleep(LONGEST_FRAMES_MS, undefined, { ref: false })]);
    painted();
  });
  // A box of the browser's lies over the page, which stays unpainted until the user has answered.
  session.on("Page.javascriptDialogOpening", () => painted());

  refuseOtherPrograms(session, (url, frameId) => frameId === id && leadsOut(url));
  session.on("Fetch.requestPaused", (paused) => {
    if (isAnswer(paused)) return;
    const { requestId, networkId = "", frameId, request } = paused;
    const url = request.url + (request.urlFragment ?? "");
    isBlank = false;
    // After a form was sent, the server may redirect to a page that is fetched like any other.
    if (frameId === id) formsLoader = request.method === "GET" ? "" : networkId;
    const isKnown = url === asked || history.some((entry) => entry.url === url);
    if (isOtherFile(request.url)) quietly("Fetch.failRequest", { requestId, errorReason: "AccessDenied" });
    else if (frameId !== id || isKnown || owner.mayNavigate(url, state.url))
      quietly("Fetch.continueRequest", { requestId });
    else quietly("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  });
  // Without a window, the browser's box for a password can't be seen, and the load would wait for it without end.
  session.on("Fetch.authRequired", ({ requestId, authChallenge }) => {
    const { username, password } = proxy?.() ?? {};
    const isProxys = authChallenge.source === "Proxy" && Boolean(username) && !isRefused;
    // The browser asks again when the password was wrong.
    isRefused = isProxys;
    asksForPassword = !isProxys && window !== null;
    const answer = isProxys
      ? { response: "ProvideCredentials", username, password }
      : { response: asksForPassword ? "Default" : "CancelAuth" };
    quietly("Fetch.continueWithAuth", { requestId, authChallengeResponse: answer });
  });

  return {
    state,
    refresh,
    /** Resolves when the page has something to show. Until then it is white, whatever colours the app has. */
    isPainted,
    /** While the next document is awaited, the browser holds back what is sent to the page. */
    isLeaving: () => isLeaving,
    ready: Promise.all([
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.send("Fetch.enable", {
        patterns: [{ resourceType: "Document" }, ANSWERS],
        handleAuthRequests: true,
      }),
    ]),
    async load(url: string): Promise<string> {
      asked = url;
      state.loading ||= isBlank;
      const { promise: isMoved } = move;
      try {
        const { loaderId, errorText = "" } = await session.send("Page.navigate", { url });
        // The browser answers before the page is there, and a reload would bring the earlier place back.
        if (!loaderId && !errorText)
          await Promise.race([isMoved, sleep(LONGEST_MOVE_MS, undefined, { ref: false })]);
        return errorText;
      } catch (error) {
        const { message } = error as Error;
        if (/invalid URL/.test(message)) owner.loadFailed("");
        return message;
      }
    },
    /** Counts from where the browser is now. On a busy computer, `history` hears of that late. */
    async go(step: -1 | 1): Promise<void> {
      const { entries, currentIndex } = await session.send("Page.getNavigationHistory");
      const entry = entries[currentIndex + step];
      if (entry) quietly("Page.navigateToHistoryEntry", { entryId: entry.id });
    },
    reload: () => quietly("Page.reload"),
    /** Reloads a page unasked. That must not send a form again, or call off a load that has begun. */
    renew: () => void (state.isFormsAnswer || isLeaving || quietly("Page.reload")),
    stop: () => quietly("Page.stopLoading"),
  };
}

/**
 * Whether the address is a file that pages may not load. In a frame or through a link on disk, a page could
 * show an agent any file of the computer. Pictures and documents hold no keys.
 */
function isOtherFile(url: string): boolean {
  if (!url.startsWith("file:")) return false;
  try {
    return !/\.(x?html?|pdf|svg|png|jpe?g|gif|webp)$/i.test(realpathSync(fileURLToPath(url)));
  } catch {
    return false;
  }
}
