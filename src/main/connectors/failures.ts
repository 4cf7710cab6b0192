import { PlainError } from "../../common/rules/plain-error.ts";

/** The account's sign-in is no longer valid. */
export class SignedOutError extends Error {}

/** The account's sign-in is valid, but the server wants the user to allow more for this call. */
export class TooFewRights extends Error {
  readonly scopes: string[];

  constructor(scopes: string[]) {
    super("the server wants more rights");
    this.scopes = scopes;
  }
}

/** The server knows the session no more, as after its restart. It did nothing of what was asked. */
export class LostSession extends Error {}

/** A server's own words on what is wrong with a call. The agent can mend it, but they may quote what was sent. */
export class RefusedCall extends PlainError {}

export const SIGN_IN = "Sign in to Tamsel.";

/** Names a failure for the log, without a provider's own words, which may quote what it was sent. */
export function kindOf(error: unknown): string {
  if (error instanceof PlainError && !(error instanceof RefusedCall)) return error.message;
  if (!(error instanceof Error)) return "unknown";
  const { code, status, cause } = error as Error & { code?: unknown; status?: unknown };
  const inner = cause instanceof Error ? [`(${kindOf(cause)})`] : [];
  return [error.name, code, status, ...inner].filter((part) => part !== undefined).join(" ");
}
