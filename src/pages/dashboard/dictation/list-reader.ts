/** Reads a list of the backend's. That may still be starting, and then a note stands in the list's place. */
import { getJSON } from "../../shared/backend-calls.ts";
import { emptyState } from "./page-parts.ts";

export interface ListReader {
  /** Seen until the list has been read for the first time. */
  note: HTMLElement;
  hasRead(): boolean;
  /** A failure changes nothing of a list that is there. */
  read(): Promise<void>;
}

export function createListReader(path: string, draw: (answer: unknown) => void): ListReader {
  const note = emptyState(
    "This list could not be read",
    "It shows here as soon as the speech engine answers.",
  );
  let wasAsked = false;
  let hasRead = false;

  async function read(): Promise<void> {
    wasAsked = true;
    const answer = await getJSON(path).catch(() => null);
    hasRead ||= answer !== null;
    note.hidden = hasRead;
    if (answer !== null) draw(answer);
  }

  window.zpBackend.onEvent(({ type }) => {
    if (type === "backend_ready" && wasAsked) void read();
  });
  return { note, hasRead: () => hasRead, read };
}
