/** What the app and the account service both know of a sign-in in the user's browser. */
import { createHash } from "node:crypto";

const STATE_BYTES = 24;

/**
 * The address that a browser is started with can be read by everybody on the computer, so it names the sign-in by this.
 * Only who knows the secret itself may fetch the tokens.
 */
export function stateOf(secret: string): string {
  return createHash("sha256").update(secret).digest().subarray(0, STATE_BYTES).toString("base64url");
}
