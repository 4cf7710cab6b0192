import { PlainError } from "../../common/rules/plain-error.ts";

/** The account's sign-in no longer holds. */
export class SignedOutError extends Error {}

/** The account's sign-in holds, but the server wants the user to allow more for what was asked. */
export class TooFewRights extends Error {
  readonly scopes: string[];

  constructor(scopes: string[]) {
    super("the server wants more rights");
    this.scopes = scopes;
  }
}

/** A server's own words on what is wrong with a call. The agent can mend it, but they may quote what was sent. */
export class RefusedCall extends PlainError {}

export const SIGN_IN = "Sign in to Tamsel.";

/** For the log, which must hold no word of a provider: it may quote what it was sent. */
export function kindOf(error: unknown): string {
  if (error instanceof PlainError && !(error instanceof RefusedCall)) return error.message;
  if (!(error instanceof Error)) return "unknown";
  const { code, status, cause } = error as Error & { code?: unknown; status?: unknown };
  const inner = cause instanceof Error ? [`(${kindOf(cause)})`] : [];
  return [error.name, code, status, ...inner].filter((part) => part !== undefined).join(" ");
}
