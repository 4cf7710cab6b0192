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
  frameId: string;
  request: { url: string };
  responseStatusCode?: number;
  responseErrorReason?: string;
  responseHeaders?: { name: string; value: string }[];
}

/** Requests are paused too, by the same event. */
export const isAnswer = ({ responseStatusCode, responseErrorReason }: Paused) =>
  responseStatusCode !== undefined || responseErrorReason !== undefined;

export function refuseOtherPrograms(
  session: Session,
  refused: (url: string, frameId: string) => void = () => {},
): void {
  session.on("Fetch.requestPaused", (paused: Paused) => {
    if (!isAnswer(paused)) return;
    const { requestId, frameId } = paused;
    const program = programIn(paused);
    if (program) refused(program, frameId);
    const answered = program
      ? session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
      : session.send("Fetch.continueRequest", { requestId });
    // The frame may be gone by now.
    answered.catch(() => {});
  });
}

/** The address of another program to which the answer leads; empty for none. */
function programIn({ request, responseStatusCode = 0, responseHeaders = [] }: Paused): string {
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location");
  if (!location || responseStatusCode < 300 || responseStatusCode > 399) return "";
  const to = URL.parse(location.value, request.url);
  return to && !PAGE_SCHEMES.includes(to.protocol) ? to.href : "";
}
