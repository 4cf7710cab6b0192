/** The user signs in in their browser. Google tells the cloud, which keeps the tokens until the app asks for them. */
import { createHash, randomBytes } from "node:crypto";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { Shell } from "../../platform/desktop.ts";
import { type Clock, sleep } from "../base/clock.ts";
import type { ApiPost } from "./auth-requests.ts";
import type { CloudConfig } from "./config.ts";

const STATE_BYTES = 24;
const POLL_MS = 1000;
const PATIENCE_MS = 120_000;

export interface GoogleParts {
  google: CloudConfig["google"];
  apiPost: ApiPost;
  shell: Pick<Shell, "openExternal">;
  clock: Clock;
}

/** Rejects with the signal's reason at its next look after the signal has fired. */
export async function collectGoogleTokens(parts: GoogleParts, signal: AbortSignal): Promise<Fields> {
  const { google, apiPost, shell, clock } = parts;
  if (!google.webClientId) throw new Error("Google sign-in is not set up here. Use your email instead.");
  const secret = randomBytes(32).toString("base64url");
  const state = stateOf(secret);
  await shell.openExternal(consentAddress(google, state)).catch((cause) => {
    throw new Error("Could not open your browser. Use your email instead.", { cause });
  });

  for (const deadline = clock.steady() + PATIENCE_MS; clock.steady() < deadline; ) {
    await sleep(clock, POLL_MS);
    signal.throwIfAborted();
    const answer = await apiPost("/auth/exchange", { state, secret }).catch(() => null);
    signal.throwIfAborted();
    if (answer?.accessToken) return answer;
  }
  throw new Error("Google sign-in timed out");
}

function consentAddress(google: CloudConfig["google"], state: string): string {
  const query = Object.entries({
    response_type: "code",
    client_id: google.webClientId,
    redirect_uri: google.callbackUrl,
    scope: google.scopes,
    state,
    access_type: "offline",
    prompt: "select_account",
  });
  return `${google.consentUrl}?${query.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join("&")}`;
}

/**
 * The name of a sign-in in the browser's address. Everybody on the computer can read that address, so it
 * holds only a hash of the secret with which the app fetches the tokens.
 */
export function stateOf(secret: string): string {
  return createHash("sha256").update(secret).digest().subarray(0, STATE_BYTES).toString("base64url");
}
