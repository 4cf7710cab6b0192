/** What an operation answers when it could not do what was asked: one sentence a user can read. */
export type Refusal = { ok: false; error: string };

/** The answer of an operation that nobody handles. */
export const NOT_AVAILABLE: Refusal = { ok: false, error: "This is not available yet." };

/** A result record: the facts asked for, or why there are none. Failures are never thrown across the bridge. */
export type Answer<Facts extends object = object> = ({ ok: true } & Facts) | Refusal;

/** The answer of an operation that only does something. */
export type Done = Answer;

/** The answer of an operation that asks in a dialog, which the user may close without choosing. */
export type Cancelable<Facts> =
  | ({ ok: true } & Facts)
  | { ok: false; canceled: true; error?: undefined }
  | (Refusal & { canceled?: undefined });
