/**
 * Looks at the head of each document's answer, before the browser follows it. A redirect to an address that is no page's
 * would start a program on this computer, and where a policy forbids such frames it ends the browser itself.
 */
import type { Session } from "../devtools.ts";
import { PAGE_SCHEMES } from "./messages.ts";

/** What `Fetch.enable` has to ask for. */
export const ANSWERS = { resourceType: "Document", requestStage: "Response" };

interface Paused {
  requestId: string;
  request: { url: string };
  responseStatusCode?: number;
  responseErrorReason?: string;
  responseHeaders?: { name: string; value: string }[];
}

/** Requests are paused too, by the same event. */
export const isAnswer = ({ responseStatusCode, responseErrorReason }: Paused) =>
  responseStatusCode !== undefined || responseErrorReason !== undefined;

export function refuseOtherPrograms(session: Session): void {
  session.on("Fetch.requestPaused", (paused: Paused) => {
    if (!isAnswer(paused)) return;
    const { requestId } = paused;
    const answered = leadsOut(paused)
      ? session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
      : session.send("Fetch.continueRequest", { requestId });
    // The frame may be gone by now.
    answered.catch(() => {});
  });
}

function leadsOut({ request, responseStatusCode = 0, responseHeaders = [] }: Paused): boolean {
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location");
  if (!location || responseStatusCode < 300 || responseStatusCode > 399) return false;
  const to = URL.parse(location.value, request.url);
  return to !== null && !PAGE_SCHEMES.includes(to.protocol);
}
