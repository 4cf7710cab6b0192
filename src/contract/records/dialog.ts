import type { Refusal } from "../answers.ts";

/** The answer of an operation that asks in a dialog, which the person may close without choosing. */
export type Cancelable<Facts> =
  | ({ ok: true } & Facts)
  | { ok: false; canceled: true; error?: undefined }
  | (Refusal & { canceled?: undefined });
