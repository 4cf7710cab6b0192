import { join } from "node:path";
import { writeWhole } from "../main/base/files/whole-file.ts";
import type { Accounts } from "./accounts.ts";

export interface Owner {
  email: string;
  name: string;
  password?: string;
}

/** Writes into a data folder that this user is signed in and has finished onboarding. */
export function signIn(
  dataDir: string,
  accounts: Accounts,
  { email, ...owner }: Owner,
  { dictation = false } = {},
): void {
  const { expiresIn, ...session } = accounts.admit(email, owner);
  const expires_at = Date.now() + expiresIn * 1000;
  writeWhole(join(dataDir, "session.json"), JSON.stringify({ ...session, expires_at }));
  writeWhole(join(dataDir, "onboarded.json"), JSON.stringify({ at: 0, flow: 2, dictation }));
}
