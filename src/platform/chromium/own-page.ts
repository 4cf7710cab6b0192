/** The browser's pages that belong to the host itself: one draws each window, one is the hidden service page. */
import { setTimeout } from "node:timers/promises";
import type { Parameters, Session } from "./devtools.ts";
import { ORIGIN } from "./messages.ts";
import { type Origin, WINDOW_PATH } from "./origin.ts";

type LoadState = "loading" | "loaded" | "stopped";

interface Paused {
  requestId: string;
  request: { url: string; headers: Record<string, string> };
  resourceType: string;
}

/** Answers every request to the app's origin. A page that goes elsewhere stays where it is, and `goesTo` hears of it. */
export async function serveOrigin(
  session: Session,
  origin: Origin,
  goesTo: (url: string) => void,
): Promise<void> {
  const answer = async ({ requestId, request, resourceType }: Paused) => {
    if (!request.url.startsWith(`${ORIGIN}/`)) {
      if (resourceType === "Document") goesTo(request.url);
      return session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    const { status, headers, body } = await origin.answer(
      request.url,
      request.headers.Range ?? request.headers.range,
    );
    return session.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body,
    });
  };
  // The page may have gone on while its answer was made.
  session.on("Fetch.requestPaused", (request) => void answer(request).catch(() => {}));
  const documents = { urlPattern: "*", resourceType: "Document" };
  await session.send("Fetch.enable", { patterns: [{ urlPattern: `${ORIGIN}/*` }, documents] });
}

export interface OwnPage {
  /** The language of its dates and times. */
  locale: string;
  /** Its colour from the first frame on. */
  background?: string;
}

/** Opens the host's own page and returns its frame. */
export async function openOwnPage(session: Session, page: OwnPage): Promise<string> {
  const { locale, background = "" } = page;
  // The browser would write dates as its own menus do. All pages share this, and all but the first are refused.
  void session.send("Emulation.setLocaleOverride", { locale }).catch(() => {});
  const url = `${ORIGIN}${WINDOW_PATH}?${new URLSearchParams({ background })}`;
  const { frameId, errorText } = await session.send("Page.navigate", { url });
  let state: LoadState = errorText === "net::ERR_ABORTED" ? "stopped" : await loadState(session);
  for (; state === "loading"; state = await loadState(session)) await setTimeout(2);
  // Escape stops the load in a window that has no page yet to refuse the key.
  return state === "stopped" ? openOwnPage(session, page) : frameId;
}

/** Asks the page itself: one that was only just made loses events, or reports those of its first document. */
async function loadState(session: Session): Promise<LoadState> {
  const expression = `location.origin !== "${ORIGIN}" || document.readyState === "loading"
    ? "loading"
    : document.title ? "loaded" : "stopped"`;
  try {
    return (await session.send("Runtime.evaluate", { expression })).result.value;
  } catch (error) {
    // The command reached the first document while it was unloading.
    if (/navigated/.test(String(error))) return "loading";
    throw error;
  }
}

/** Runs a script as if the user had just touched the page, and returns its value. */
export async function runScript(
  session: Session,
  expression: string,
  context: Parameters = {},
): Promise<unknown> {
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
    ...context,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
