/** The link that pairs one browser of this computer, and the sessions of those that are paired. Only digests are kept. */
import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { Clock } from "../../base/clock.ts";

const PAIR_TTL = 5 * 60_000;
const SESSION_TTL = 2 * 3_600_000;
const SECRET_CHARS = 43;

export interface PhoneSession {
  /** The digest of its key, by which its commands are known too. */
  id: string;
  expires: number;
}

export function createPairing(clock: Clock) {
  const sessions = new Map<string, PhoneSession>();
  let code: { secret: string; expires: number } | null = null;
  let expires = 0;

  const current = () => (code && code.expires > clock.now() ? code : null);

  return {
    /** Each link replaces the one before. */
    renew(): void {
      expires = clock.now() + PAIR_TTL;
      code = { secret: newSecret(), expires };
    },
    secret: () => current()?.secret ?? "",
    /** When the last link ends, used or not. */
    expires: () => expires,

    /** The key of a new session. Null for a wrong, used or expired secret. */
    pair(token: unknown): string | null {
      const offered = current();
      if (typeof token !== "string" || token.length !== SECRET_CHARS || !offered) return null;
      if (!timingSafeEqual(digest(token), digest(offered.secret))) return null;
      code = null;
      const key = newSecret();
      const session = { id: idOf(key), expires: clock.now() + SESSION_TTL };
      sessions.set(session.id, session);
      return key;
    },
    sessionOf(key: string): PhoneSession | null {
      const session = sessions.get(idOf(key));
      return session && session.expires > clock.now() ? session : null;
    },
    count(): number {
      for (const { id, expires: end } of sessions.values()) if (end <= clock.now()) sessions.delete(id);
      return sessions.size;
    },
  };
}

const newSecret = () => randomBytes(32).toString("base64url");
const digest = (text: string) => createHash("sha256").update(text).digest();
const idOf = (key: string) => digest(key).toString("hex");
