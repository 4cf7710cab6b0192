/**
 * Several logins for each agent CLI. A CLI reads its credentials from a folder that a variable names, so a login is
 * a folder, and a run is put on it by that variable. No credential passes through here: the CLI writes its own.
 */
import { randomInt } from "node:crypto";
import { EventEmitter } from "node:events";
import { existsSync, mkdirSync } from "node:fs";
import { join, resolve, sep } from "node:path";
import type { Answer, Refusal } from "../../../common/contract/answers.ts";
import type { ChangedLogin } from "../../../common/contract/clis.ts";
import type { AgentProfile } from "../../../common/contract/records/clis.ts";
import { type AgentCli, isAgentCli, perCli } from "../../../common/rules/clis/agent-clis.ts";
import {
  type Fields,
  fieldsOf,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { type Clock, isRecent } from "../../base/clock.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { openStoreFile, type StoreFile } from "../../base/files/store-file.ts";
import { refusalOf } from "../../base/page-registry.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { Variables } from "../launch/index.ts";
import { deleteLoginFolder, linkSharedEntries } from "./login-folders.ts";
import { type LoginComputer, loginVariables } from "./login-variables.ts";

export interface ProfileStoreParts {
  /** The app's data folder. Empty keeps the store in memory, and then no login can be added. */
  dir: string;
  shell: LoginComputer;
  clock: Clock;
  report: ReportError;
}

interface CliLogins {
  activeId: string;
  /** Always holds the default login. */
  profiles: AgentProfile[];
  /** The folders of removed logins. An agent that was at work on one may write its sign-in there again. */
  removedFolders: string[];
}

/** The login that is on the computer anyway. It gets no variables, so the CLI runs just as in a terminal. */
export const DEFAULT_ID = "default";
const DEFAULT_LABEL = "Default";
/** The CLIs don't tell when a limit lifts, so this is an estimate. A login that is still out says so again. */
export const RATE_LIMIT_COOLDOWN_MS = 3_600_000;

export const LOGIN_GONE: Refusal = { ok: false, error: "That login is gone." };
export const UNKNOWN_AGENT: Refusal = { ok: false, error: "Unknown agent." };

/**
 * A CLI's id may come from a page or a file, so every operation takes any text for it. `account` tells that one of the CLI's
 * logins has been signed in or out.
 */
export class ProfileStore extends EventEmitter<{ account: [AgentCli] }> {
  readonly #parts: ProfileStoreParts;
  readonly #file: StoreFile;
  /** Kept for the entries of CLIs that only another version knows. */
  readonly #asRead: Fields;
  readonly #clis: Record<AgentCli, CliLogins>;
  /** The logins that were seen to be signed out since the app's start. */
  readonly #signedOut = new WeakSet<AgentProfile>();

  constructor(parts: ProfileStoreParts) {
    super();
    const { dir, report } = parts;
    this.#parts = parts;
    this.#file = openStoreFile({ file: dir && join(dir, "agent-profiles.json"), field: "clis", report });
    this.#asRead = this.#file.read();
    const isLost = Object.keys(this.#asRead).length === 0;
    this.#clis = perCli((cli) =>
      loginsFrom(cli, isLost ? this.#loginsInFolders(cli) : fieldsOf(this.#asRead[cli])),
    );
  }

  list(cli: string): AgentProfile[] {
    return isAgentCli(cli) ? [...this.#clis[cli].profiles] : [];
  }

  /** An empty id means the active login, here and wherever else an id may be left out. */
  get(cli: string, id = ""): AgentProfile | null {
    const wanted = id || this.activeId(cli);
    return this.list(cli).find((profile) => profile.id === wanted) ?? null;
  }

  activeId(cli: string): string {
    return isAgentCli(cli) ? this.#clis[cli].activeId : DEFAULT_ID;
  }

  setActive(cli: string, id: string): AgentProfile | null {
    const profile = this.get(cli, id);
    if (!profile) return null;
    this.#clis[profile.cli].activeId = profile.id;
    this.#save();
    return profile;
  }

  /** The new login is signed out: its folder is empty. */
  add(cli: string, { label = "" } = {}): ChangedLogin {
    if (!isAgentCli(cli)) return UNKNOWN_AGENT;
    if (!this.#parts.dir) return { ok: false, error: "No place to keep the login." };

    const createdAt = this.#parts.clock.now();
    const id = `p_${createdAt}_${randomInt(36 ** 4)
      .toString(36)
      .padStart(4, "0")}`;
    const dir = join(this.#loginsFolder(), cli, id);
    try {
      mkdirSync(dir, { recursive: true, mode: 0o700 });
    } catch (error) {
      return refusalOf(error);
    }
    linkSharedEntries(cli, dir, this.#parts.shell.home);

    const { profiles } = this.#clis[cli];
    const profile = profileFrom(cli, {
      id,
      label: label.trim() || `Account ${profiles.length}`,
      dir,
      createdAt,
    });
    profiles.push(profile);
    if (this.#save()) return { ok: true, profile };
    // Taken back, since the user would sign in to a login that the next start doesn't know.
    profiles.pop();
    this.#deleteFolder(dir);
    return { ok: false, error: "The login could not be saved. Check that the disk has room." };
  }

  rename(cli: string, id: string, label: string): ChangedLogin {
    const profile = this.get(cli, id);
    if (!profile) return LOGIN_GONE;
    if (!label.trim()) return { ok: false, error: "Give the login a name." };
    this.#change(profile, { label: label.trim() });
    return { ok: true, profile };
  }

  /** Deletes the login's folder too. */
  remove(cli: string, id: string): ChangedLogin {
    if (!isAgentCli(cli)) return UNKNOWN_AGENT;
    if (id === DEFAULT_ID) return { ok: false, error: "The default login cannot be removed." };
    const profile = id ? this.get(cli, id) : null;
    if (!profile) return LOGIN_GONE;

    const logins = this.#clis[cli];
    logins.profiles = logins.profiles.filter((other) => other !== profile);
    if (logins.activeId === id) logins.activeId = DEFAULT_ID;
    logins.removedFolders.push(profile.dir);
    // Deleted before the list is saved, so that a full disk has room for it.
    this.#deleteFolder(profile.dir);
    this.#save();
    return { ok: true, profile };
  }

  /** Deletes what is left of removed logins. Only while no agent runs: at the quit, and after a crash. */
  finishRemovals(): void {
    for (const { removedFolders } of Object.values(this.#clis))
      removedFolders.forEach(this.#deleteFolder, this);
  }

  setAccount(cli: string, id: string, account: string): AgentProfile | null {
    return this.#change(this.get(cli, id), { account });
  }

  markRateLimited(cli: string, id = ""): AgentProfile | null {
    return this.#change(this.get(cli, id), { lastRateLimitedAt: this.#parts.clock.now() });
  }

  /**
   * The variables that put a run on this login, to be laid over its others. A login that is gone gives none,
   * so that run is on the default one.
   */
  envFor(cli: string, id = ""): Variables {
    const profile = this.get(cli, id);
    if (!profile?.dir) return {};
    linkSharedEntries(profile.cli, profile.dir, this.#parts.shell.home);
    return loginVariables(profile.cli, profile.dir, this.#parts.shell);
  }

  isRateLimited({ lastRateLimitedAt }: AgentProfile): boolean {
    return isRecent(this.#parts.clock, lastRateLimitedAt, RATE_LIMIT_COOLDOWN_MS);
  }

  noteSignedIn(cli: string, id: string, isSignedIn: boolean): void {
    const profile = this.get(cli, id);
    if (profile) this.#signedOut[isSignedIn ? "delete" : "add"](profile);
  }

  /** The login has done a turn, so it is neither signed out nor out of usage any more. */
  noteAnswered(cli: string, id: string): void {
    const profile = this.get(cli, id);
    this.noteSignedIn(cli, id, true);
    if (profile && profile.lastRateLimitedAt !== 0) this.#change(profile, { lastRateLimitedAt: 0 });
  }

  /** Whether a chat whose login ran out can go on with this one. */
  canTakeOver(profile: AgentProfile): boolean {
    return !this.isRateLimited(profile) && !this.#signedOut.has(profile);
  }

  /** Whether a login of the CLI has reached its limit, and none is left that can take over. */
  isSpent(cli: string): boolean {
    const logins = this.list(cli);
    return (
      logins.some((login) => this.isRateLimited(login)) && !logins.some((login) => this.canTakeOver(login))
    );
  }

  /**
   * Marks the login as limited and makes the next free one active. The search begins behind it, which spreads
   * the load over all.
   */
  failover(cli: string, fromId = ""): Answer<{ cli: AgentCli; from: AgentProfile; to: AgentProfile }> {
    if (!isAgentCli(cli)) return UNKNOWN_AGENT;
    const profiles = this.list(cli);
    if (profiles.length === 1) return { ok: false, error: "There is only one login for this agent." };

    const from = this.get(cli, fromId) ?? profiles[0]!;
    this.markRateLimited(cli, from.id);
    const place = profiles.indexOf(from);
    const others = [...profiles.slice(place + 1), ...profiles.slice(0, place)];
    const to = others.find((profile) => this.canTakeOver(profile));
    if (!to) return { ok: false, error: "Every login for this agent is rate limited." };
    this.setActive(cli, to.id);
    return { ok: true, cli, from, to };
  }

  #change(profile: AgentProfile | null, changes: Partial<AgentProfile>): AgentProfile | null {
    if (!profile) return null;
    Object.assign(profile, changes);
    this.#save();
    return profile;
  }

  #save(): boolean {
    return this.#file.write({ ...this.#asRead, ...this.#clis });
  }

  /**
   * Finds the logins by their folders, when the store's file was damaged. Without this, the chats of a login
   * would go on under the default one's account.
   */
  #loginsInFolders(cli: AgentCli): Fields {
    if (!this.#parts.dir) return {};
    const folder = join(this.#loginsFolder(), cli);
    const ids = namesIn(folder).filter((name) => /^p_\d+_\w+$/.test(name));
    const profiles = ids.map((id, at) => ({
      id,
      label: `Account ${at + 1}`,
      dir: join(folder, id),
      createdAt: Number(id.split("_")[1]),
    }));
    return { profiles };
  }

  #loginsFolder(): string {
    return resolve(this.#parts.dir, "agent-profiles");
  }

  /**
   * Deletes a login's folder, but only one that the store has made. A failure is only reported, or the login
   * could never be removed.
   */
  #deleteFolder(folder: string): void {
    if (!resolve(folder).startsWith(this.#loginsFolder() + sep)) return;
    try {
      deleteLoginFolder(folder);
    } catch (error) {
      this.#parts.report("login-folder", error);
    }
  }
}

function loginsFrom(cli: AgentCli, stored: Fields): CliLogins {
  const profiles = recordsOf(stored.profiles)
    .map((fields) => profileFrom(cli, fields))
    .filter(({ id }) => id);
  if (!profiles.some(({ id }) => id === DEFAULT_ID)) {
    profiles.unshift(profileFrom(cli, { id: DEFAULT_ID, label: DEFAULT_LABEL }));
  }
  return {
    activeId: profiles.find(({ id }) => id === stored.activeId)?.id ?? DEFAULT_ID,
    profiles,
    removedFolders: listOf(stored.removedFolders).map(textOf).filter(existsSync),
  };
}

/** Fields that only another version knows are carried along. */
function profileFrom(cli: AgentCli, fields: Fields): AgentProfile {
  return {
    ...fields,
    id: textOf(fields.id),
    cli,
    label: textOf(fields.label),
    dir: textOf(fields.dir),
    account: textOf(fields.account),
    createdAt: numberOf(fields.createdAt),
    lastUsedAt: numberOf(fields.lastUsedAt),
    lastRateLimitedAt: numberOf(fields.lastRateLimitedAt),
  };
}
