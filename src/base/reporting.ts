/** One line for the app's log. It never holds the person's words or a secret. */
export type Log = (line: string) => void;

/** A fault that the person can do nothing about. `source` names the place, such as "chat-write". Never throws. */
export type ReportError = (source: string, error: unknown) => void;
