/** The cloud's half of deleting an account. What it learns goes into the account's receipt. */
import { type Clock, sleep } from "../base/clock.ts";
import { codeOf } from "../base/files/whole-file.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import { type DeletionReceipts, openDeletionReceipts } from "./deletion-receipts.ts";
import { HttpError, TimeoutError } from "./exchange.ts";
import type { SessionKeeper } from "./session.ts";

const IDLE_MS = 25_000;
const DEADLINE_MS = 300_000;
const AGAIN_MS = 250;
const NEVER_SENT = ["ECONNREFUSED", "ENOTFOUND", "EAI_AGAIN", "ENETUNREACH"];

export const DELETION_FAILED = "Account deletion could not finish. Try again.";
const SIGN_IN = "Sign in to the account you want to delete.";

export interface CloudDeletion {
  readonly receipts: DeletionReceipts;
  /** From now until this session ends, nothing new is started for the account. */
  begin(): void;
  /** Called when a deletion has failed before the cloud did anything. The account goes on as before. */
  end(): void;
  isActive(): boolean;
  /** Resolves when the receipt says that the account is gone. Rejects with a sentence for the user. */
  deleteAccount(userId: string): Promise<void>;
  /** Deletes nothing, and only finds out whether the cloud still knows the session. Never rejects. */
  checkSession(): Promise<unknown>;
}

export function createCloudDeletion(parts: {
  dataDir: string;
  clock: Clock;
  log: Log;
  cloudFetch: CloudFetch;
  session: SessionKeeper;
}): CloudDeletion {
  const { clock, session } = parts;
  const receipts = openDeletionReceipts(parts.dataDir, parts.log);
  const isGone = (userId: string) => receipts.of(userId)?.cloudDeleted === true;
  let activeSession: number | undefined;

  function quietly(work: () => void): void {
    try {
      work();
    } catch (error) {
      parts.log(`[account] a deletion receipt could not be changed: ${messageOf(error)}`);
    }
  }

  // When the cloud's last answer was lost, this is the only way in which it can still say that the account is gone. A
  // changed password looks the same, so it counts only while the user's order to delete stands.
  session.onRefused(({ sub }) =>
    quietly(() => {
      const receipt = receipts.of(sub);
      if (receipt?.cloudAsked && !receipt.failed) receipts.note(sub, { cloudDeleted: true });
    }),
  );
  // An account that signs in still exists and is wanted, whatever its receipt says.
  session.onBegun(({ sub }) => quietly(() => receipts.remove(sub)));

  async function deleteAccount(userId: string): Promise<void> {
    if (isGone(userId)) return;
    const valid = await session.getValidSession();
    if (isGone(userId)) return;
    if (valid?.user?.sub !== userId) throw new Error(SIGN_IN);

    let mayHaveBegun = receipts.of(userId)?.cloudAsked === true;
    receipts.note(userId, { cloudAsked: true });
    const call = { token: valid.accessToken, body: { confirmation: "DELETE", userId }, timeoutMs: IDLE_MS };
    for (
      const deadline = clock.steady() + DEADLINE_MS;
      clock.steady() < deadline;
      await sleep(clock, AGAIN_MS)
    ) {
      const answer = await parts.cloudFetch("DELETE", "/me", call).catch((error: Error) => error);
      if (answer instanceof Error) return afterFailure(userId, answer, mayHaveBegun);
      if (answer.ok === true && answer.pending !== true) return receipts.note(userId, { cloudDeleted: true });
      if (Object.keys(answer).length === 0)
        throw new Error("Account deletion returned an invalid response. Try again.");
      if (answer.pending !== true)
        throw new Error(typeof answer.error === "string" ? answer.error : DELETION_FAILED);
      mayHaveBegun = true;
    }
    throw new Error("Account deletion is still in progress. Try again to continue.");
  }

  async function afterFailure(userId: string, error: Error, mayHaveBegun: boolean): Promise<void> {
    // A first request that never left, or was turned away, has deleted nothing, whatever becomes of the session.
    const didNothing = error instanceof HttpError ? error.status < 500 : NEVER_SENT.includes(codeOf(error));
    if (didNothing && !mayHaveBegun) receipts.note(userId, { cloudAsked: false });
    if (error instanceof TimeoutError) throw new Error("Account request timed out. Try again.");
    if (!(error instanceof HttpError))
      throw new Error("Could not reach Tamsel. Check your connection and try again.");
    if (error.status !== 401)
      throw new Error(error.message.startsWith("HTTP ") ? DELETION_FAILED : error.message);
    const renewed = await session.refreshSession();
    if (!isGone(userId)) throw new Error(renewed ? DELETION_FAILED : SIGN_IN);
  }

  return {
    receipts,
    begin() {
      activeSession = session.sessionNumber();
    },
    end() {
      activeSession = undefined;
    },
    isActive: () => activeSession === session.sessionNumber(),
    deleteAccount,
    checkSession: session.refreshSession,
  };
}
