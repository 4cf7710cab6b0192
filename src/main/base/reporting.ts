/** One line for the app's log. It never holds the user's words or a secret. */
export type Log = (line: string) => void;

/** A fault that the user can do nothing about. `source` names the place, such as "chat-write". Never throws. */
export type ReportError = (source: string, error: unknown) => void;
