/**
 * Reads a list from the backend. Until the backend has answered for the first time, a note stands in the
 * list's place.
 */
import { getJSON } from "../../shared/backend-calls.ts";
import { emptyState } from "./page-parts.ts";

export interface ListReader {
  /** Shown if the list has never been read. */
  note: HTMLElement;
  hasRead(): boolean;
  /** If a reading fails, a list that was read before stays. */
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
