/** Who is signed in. Answers come late and in any order, so each counts only for the session that asked for it. */

import type { AccountUser } from "../../common/contract/records/app.ts";
import { type Fields, numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Clock } from "../base/clock.ts";
import type { ApiPost } from "./auth-requests.ts";
import { statusOf } from "./exchange.ts";
import { type AuthSession, type SessionFile, userFrom } from "./session-file.ts";

const RENEW_BEFORE_MS = 60_000;
const DEFAULT_LIFE_S = 3600;

export interface SessionKeeper {
  /**
   * The session, renewed first when that is due. While the cloud is out of reach it stays as it is: being
   * offline signs nobody out. Waits for a slow secret store, and answers null while the store is locked.
   */
  getValidSession(): Promise<AuthSession | null>;
  /** The session, or null when it is due for renewal. */
  freshSession(): AuthSession | null;
  /** One renewal is in flight at a time. Answers whatever session holds afterwards; null when none can be renewed. */
  refreshSession(): Promise<AuthSession | null>;
  /** `isAuthenticated` and `currentUser` don't look at the session's expiry. */
  isAuthenticated(): boolean;
  currentUser(): AccountUser | null;
  /** Whether a user is signed in whose tokens can't be read before the system's secret store is open. */
  isLocked(): boolean;
  /** Changes when a session begins or ends, and not with a renewal. */
  sessionNumber(): number;
  /** Takes nothing over from the session before, which may have been someone else's. */
  begin(tokens: Fields): void;
  end(): void;
  /** Called at the quit. Begins no more renewals, and resolves when the one under way has been stored. */
  close(): Promise<void>;
  readonly onBegun: Listen<[user: AccountUser]>;
  /** The cloud has refused to renew this user's session, which ends right afterwards. */
  readonly onRefused: Listen<[user: AccountUser]>;
}

export function createSessionKeeper(parts: {
  file: SessionFile;
  apiPost: ApiPost;
  clock: Clock;
}): SessionKeeper {
  const { file, apiPost, clock } = parts;
  let session: AuthSession | null = null;
  let renewal: { of: AuthSession; done: Promise<void> } | null = null;
  let number = 0;
  let isClosed = false;
  let isSaved = true;
  const begun = new Signal<[AccountUser]>();
  const refused = new Signal<[AccountUser]>();

  /**
   * The session of the last run is read again until its tokens are there, which a locked secret store keeps
   * back for a while. After a sign-out the file is not read again: if the disk refused to clear it, that
   * would undo the sign-out.
   */
  function current(): AuthSession | null {
    if (number === 0 && !session?.accessToken) session = file.load() ?? session;
    return session;
  }

  function freshSession(): AuthSession | null {
    const held = current();
    return held?.accessToken && clock.now() < held.expires_at - RENEW_BEFORE_MS ? held : null;
  }

  function isLocked(): boolean {
    return current()?.accessToken === "";
  }

  async function getValidSession(): Promise<AuthSession | null> {
    if (isLocked()) await file.unlock();
    return freshSession() ?? refreshSession();
  }

  async function refreshSession(): Promise<AuthSession | null> {
    const held = current();
    if (!held?.refreshToken) return null;
    if (isClosed) return held;
    // A refresh token works once: the second of two renewals would be refused, and end the session just renewed.
    if (renewal?.of !== held) renewal = { of: held, done: renew(held) };
    const joined = renewal;
    await joined.done;
    if (renewal === joined) renewal = null;
    return current();
  }

  async function renew(held: AuthSession): Promise<void> {
    try {
      const tokens = await apiPost("/auth/refresh", { refreshToken: held.refreshToken });
      // The sign-in page of a public network answers 200 too, but without tokens.
      if (session === held && tokens.accessToken) store(tokens, held);
    } catch (error) {
      if (session !== held || statusOf(error) !== 401) return;
      if (held.user) refused.emit(held.user);
      end();
    }
  }

  function store(tokens: Fields, renewed?: AuthSession): void {
    session = {
      accessToken: textOf(tokens.accessToken),
      refreshToken: textOf(tokens.refreshToken || renewed?.refreshToken),
      user: userFrom(tokens.user ?? renewed?.user),
      expires_at: clock.now() + (numberOf(tokens.expiresIn) || DEFAULT_LIFE_S) * 1000,
    };
    isSaved = file.persist(session);
  }

  function end(): void {
    number += 1;
    session = null;
    file.clear();
  }

  return {
    getValidSession,
    freshSession,
    refreshSession,
    isAuthenticated: () => current() !== null,
    currentUser: () => current()?.user ?? null,
    isLocked,
    sessionNumber: () => number,
    begin(tokens) {
      // Should the write fail, the next launch must find nobody rather than the account before.
      end();
      store(tokens);
      if (session?.user) begun.emit(session.user);
    },
    end,
    async close() {
      // A renewal whose answer is not stored has spent the refresh token, and the next start would be signed out.
      isClosed = true;
      await renewal?.done;
      // A disk that was full when the session was renewed may have room by now.
      if (session && !isSaved) isSaved = file.persist(session);
    },
    onBegun: begun.listen,
    onRefused: refused.listen,
  };
}
