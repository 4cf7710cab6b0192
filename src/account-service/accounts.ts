/** The service's accounts and their sessions. They last in one file, which holds no password and no token, only digests. */
import { createHash, randomBytes, randomUUID, scryptSync, timingSafeEqual } from "node:crypto";
import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { AccountUser } from "../common/contract/records/app.ts";
import type { Clock } from "../main/base/clock.ts";
import { openStoreFile } from "../main/base/files/store-file.ts";

const ACCESS_LIFE_S = 3600;
/** People type their real passwords here, so a guess against the file must be slow: about a quarter of a second. */
const COST_ON_DISK = { N: 2 ** 14, r: 8, p: 5 };
const COST_IN_MEMORY = { N: 16 };

export interface Tokens {
  accessToken: string;
  refreshToken: string;
  user: AccountUser;
  expiresIn: number;
}

interface Account {
  user: AccountUser;
  /** The stretched password, in hex. Missing for somebody who has only ever signed in with Google. */
  password?: string;
  sessions: Session[];
}

interface Session {
  access: string;
  refresh: string;
  expiresAt: number;
  /**
   * The digest of the refresh token that opened this session. It is kept until the app uses the new access
   * token, which shows that the answer has arrived.
   */
  renewedWith?: string;
}

export type Accounts = ReturnType<typeof openAccounts>;

/** With an empty `file`, the accounts are kept in memory only. */
export function openAccounts(file: string, clock: Clock) {
  const store = openStoreFile({ file, field: "accounts", report: (_, error) => console.error(error) });
  const accounts = new Map(Object.entries(store.read() as Record<string, Account>));

  function openSession(account: Account, renewedWith?: string): Tokens {
    const accessToken = randomBytes(24).toString("base64url");
    const refreshToken = randomBytes(24).toString("base64url");
    const expiresAt = clock.now() + ACCESS_LIFE_S * 1000;
    account.sessions.push({
      access: digest(accessToken),
      refresh: digest(refreshToken),
      expiresAt,
      renewedWith,
    });
    store.write(Object.fromEntries(accounts));
    return { accessToken, refreshToken, user: account.user, expiresIn: ACCESS_LIFE_S };
  }

  /** The account's random id is the salt. */
  const stretch = (password: string, { user }: Account) =>
    scryptSync(password, user.sub, 32, file ? COST_ON_DISK : COST_IN_MEMORY);

  const holderOf = (isIt: (session: Session) => boolean) =>
    [...accounts.values()].find(({ sessions }) => sessions.some(isIt));

  return {
    has: (email: string) => accounts.has(email),

    /**
     * Signs in somebody who has proved that the address is theirs, and makes the account if there is none. A
     * new password ends every earlier session.
     */
    admit(email: string, { name, password }: { name?: string; password?: string } = {}): Tokens {
      const account = accounts.get(email) ?? { user: { sub: randomUUID(), email, name }, sessions: [] };
      accounts.set(email, account);
      if (password)
        Object.assign(account, { password: stretch(password, account).toString("hex"), sessions: [] });
      return openSession(account);
    },

    login(email: string, password: string): Tokens | null {
      const account = accounts.get(email);
      if (!account?.password) return null;
      const fits = timingSafeEqual(Buffer.from(account.password, "hex"), stretch(password, account));
      return fits ? openSession(account) : null;
    },

    /**
     * A refresh token works once. It works again as long as its new tokens are unused, since their answer may
     * have been lost: a bad connection must sign nobody out.
     */
    refresh(refreshToken: string): Tokens | null {
      const used = digest(refreshToken);
      const isIt = ({ refresh, renewedWith }: Session) => refresh === used || renewedWith === used;
      const account = holderOf(isIt);
      if (!account) return null;
      account.sessions = account.sessions.filter((session) => !isIt(session));
      return openSession(account, used);
    },

    /** Returns whether the account is gone from the disk too. If not, it stays. */
    remove(email: string): boolean {
      const { user } = accounts.get(email)!;
      const rest = [...accounts].filter(([address]) => address !== email);
      // Earlier versions kept tickets, logs and error reports there.
      if (file) rmSync(join(dirname(file), "local-support", user.sub), { recursive: true, force: true });
      return store.write(Object.fromEntries(rest)) && accounts.delete(email);
    },

    userOf(accessToken: string): AccountUser | null {
      const shown = digest(accessToken);
      const isIt = ({ access, expiresAt }: Session) => access === shown && expiresAt > clock.now();
      const account = holderOf(isIt);
      const session = account?.sessions.find(isIt);
      if (session?.renewedWith) {
        delete session.renewedWith;
        store.write(Object.fromEntries(accounts));
      }
      return account?.user ?? null;
    },
  };
}

function digest(token: string): string {
  return createHash("sha256").update(token).digest("hex");
}
