/**
 * The variables a user gives their agents, per project, row and chat. They are kept in the app's own folder, never
 * in the project's, which the agent can read.
 */
import { join } from "node:path";
import type { Answer, Done, Refusal } from "../../../common/contract/answers.ts";
import type { EnvVariable } from "../../../common/contract/records/clis.ts";
import { isValidName, looksPlain } from "../../../common/rules/clis/variable-names.ts";
import { isFields, listOf } from "../../../common/rules/loose-json.ts";
import { openStoreFile, type StoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { SecretStore } from "../../base/secret-store.ts";
import { attempt } from "../../base/thrown.ts";
import { parseDotenv } from "./dotenv-text.ts";
import {
  belongsIn,
  movedScopeKey,
  oldScopeKey,
  renamedScopeKey,
  type Scope,
  scopeKey,
} from "./env-scopes.ts";
import { isReservedName } from "./variable-names.ts";

export interface EnvStoreParts {
  /** The app's data folder. Empty keeps the variables in memory. */
  dir: string;
  secrets: SecretStore;
  report: ReportError;
}

export interface Imported {
  added: number;
  updated: number;
  /** The names that were not taken. */
  skipped: string[];
}

/** A plain variable has a `value`, a secret has `enc`. Only a `secret` of false means plain. */
interface Stored {
  name: string;
  secret?: boolean;
  value?: string;
  enc?: string;
}

const STORE_FILE = "agent-env.json";

const GONE: Refusal = { ok: false, error: "That variable is gone." };
const UNPROTECTED: Refusal = {
  ok: false,
  error: "The secret was not saved, because this computer's secret store could not be opened.",
};
/** Runs have the change until the app quits, because they get the variables from memory. */
const UNSAVED: Refusal = {
  ok: false,
  error: "This could not be saved, so it lasts only until you quit. Check that the disk has room.",
};

export class EnvStore {
  readonly #secrets: SecretStore;
  readonly #file: StoreFile;
  /** The stored variables, by the key of their scope. */
  #scopes = new Map<string, Stored[]>();

  constructor({ dir, secrets, report }: EnvStoreParts) {
    this.#secrets = secrets;
    this.#file = openStoreFile({ file: dir && join(dir, STORE_FILE), field: "scopes", report });
    this.#load();
  }

  /** Secret values are never part of a list. */
  list(scope: Scope): EnvVariable[] {
    return this.#varsOf(scope).map((stored) => ({
      name: stored.name,
      secret: isSecret(stored),
      value: isSecret(stored) ? "" : this.#decode(stored),
    }));
  }

  /** The one way a secret reaches a page. */
  reveal(scope: Scope, name: string): string {
    const stored = this.#find(scope, name);
    return stored ? this.#decode(stored) : "";
  }

  set(scope: Scope, name: string, value: string, { secret = true } = {}): Answer<{ replaced: boolean }> {
    const answer = this.#put(scope, name.trim(), value, secret !== false);
    return answer.ok && !this.#save() ? UNSAVED : answer;
  }

  setSecret(scope: Scope, name: string, secret: boolean): Done {
    const stored = this.#find(scope, name);
    if (!stored) return GONE;
    const value = this.#decode(stored);
    // Storing it again as empty would destroy a secret that is only locked for now.
    if (!value) return { ok: false, error: "That value can't be read on this computer. Set it again." };
    const flipped = this.#encode(name, value, secret);
    if (!flipped) return UNPROTECTED;
    this.#keep(scope, flipped);
    return this.#save() ? { ok: true } : UNSAVED;
  }

  remove(scope: Scope, name: string): Done {
    if (!this.#find(scope, name)) return GONE;
    const others = this.#varsOf(scope).filter((stored) => stored.name !== name);
    if (others.length > 0) this.#scopes.set(scopeKey(scope), others);
    else this.#scopes.delete(scopeKey(scope));
    return this.#save() ? { ok: true } : UNSAVED;
  }

  importDotenv(scope: Scope, text: string): Imported & Done {
    const counts: Imported = { added: 0, updated: 0, skipped: [] };
    const parsed = parseDotenv(text);
    if (parsed.length === 0) return { ok: false, error: "No variables found in that file.", ...counts };

    for (const { name, value } of parsed) {
      const before = this.#find(scope, name);
      const answer = this.#put(scope, name, value, before ? isSecret(before) : !looksPlain(name));
      if (answer.ok) counts[answer.replaced ? "updated" : "added"]++;
      else counts.skipped.push(name);
    }
    const isSaved = counts.skipped.length === parsed.length || this.#save();
    return isSaved ? { ok: true, ...counts } : { ...UNSAVED, ...counts };
  }

  /** Asks for the key, when one of these variables can't be read without it. The user may have to unlock it. */
  async unlock(scopes: readonly Scope[]): Promise<void> {
    const hasSecret = scopes.flatMap((scope) => this.#varsOf(scope)).some(({ enc }) => enc);
    if (hasSecret) await this.#secrets.unlock();
  }

  /** A run's variables. A later scope wins, unless its value can't be read. */
  resolve(scopes: readonly Scope[]): Record<string, string> {
    const all = scopes.flatMap((scope) => this.#varsOf(scope));
    return Object.fromEntries(
      all.map((stored) => [stored.name, this.#decode(stored)]).filter(([, value]) => value),
    );
  }

  secretValues(scopes: readonly Scope[]): string[] {
    return this.#secretsAmong(scopes.flatMap((scope) => this.#varsOf(scope)));
  }

  everySecretValue(): string[] {
    return this.#secretsAmong([...this.#scopes.values()].flat());
  }

  /** Returns how many of the file's keys moved. */
  moveRepoPath(from: string, to: string): number {
    if (!from || !to || from === to) return 0;
    const moving = [...this.#scopes].filter(([key]) => movedScopeKey(key, from, to) !== key);
    for (const [key, vars] of moving) {
      this.#scopes.delete(key);
      this.#scopes.set(movedScopeKey(key, from, to), vars);
    }
    if (moving.length > 0) this.#save();
    return moving.flatMap(([key]) => keysInFile(key)).length;
  }

  /** Drops the variables of a chat or row that the user has deleted, or of a whole project. */
  forget(scope: Scope): void {
    const gone = [...this.#scopes.keys()].filter((key) => belongsIn(key, scope));
    for (const key of gone) this.#scopes.delete(key);
    if (gone.length > 0) this.#save();
  }

  #put(scope: Scope, name: string, value: string, secret: boolean): Answer<{ replaced: boolean }> {
    const error = objectionTo(name, value) || (scopeKey(scope) ? "" : "No project to attach this to.");
    if (error) return { ok: false, error };
    const stored = this.#encode(name, value, secret);
    return stored ? { ok: true, ...this.#keep(scope, stored) } : UNPROTECTED;
  }

  /** A variable that is replaced keeps its place. */
  #keep(scope: Scope, stored: Stored): { replaced: boolean } {
    const vars = this.#varsOf(scope);
    const place = vars.findIndex(({ name }) => name === stored.name);
    this.#scopes.set(scopeKey(scope), place < 0 ? [...vars, stored] : vars.with(place, stored));
    return { replaced: place >= 0 };
  }

  #secretsAmong(vars: Stored[]): string[] {
    return vars
      .filter(isSecret)
      .map((stored) => this.#decode(stored))
      .filter(Boolean);
  }

  #varsOf(scope: Scope): Stored[] {
    return this.#scopes.get(scopeKey(scope)) ?? [];
  }

  #find(scope: Scope, name: string): Stored | undefined {
    return this.#varsOf(scope).find((stored) => stored.name === name);
  }

  /** Null for a secret that can't be protected. */
  #encode(name: string, value: string, secret: boolean): Stored | null {
    if (!secret) return { name, secret, value };
    return attempt(() => ({ name, secret, enc: this.#secrets.encrypt(value) })) ?? null;
  }

  /** Empty for a secret that was written by another user or on another computer. */
  #decode({ value, enc }: Stored): string {
    if (typeof value === "string") return value;
    return typeof enc === "string" ? (this.#secrets.decrypt(enc) ?? "") : "";
  }

  /**
   * A project's or a row's variables stand in the file twice, so that an earlier version still finds them. Where the
   * two differ, that version changed them last, and its key wins.
   */
  #load(): void {
    for (const [key, bucket] of Object.entries(this.#file.read())) {
      if (!isFields(bucket)) continue;
      const vars = listOf(bucket.vars).filter(isStored);
      const renamed = renamedScopeKey(key);
      if (renamed || !this.#scopes.has(key)) this.#scopes.set(renamed || key, vars);
    }
  }

  #save(): boolean {
    for (const [key, vars] of this.#scopes) {
      this.#scopes.set(
        key,
        vars.map((stored) => this.#protect(stored)),
      );
    }
    const buckets = [...this.#scopes].flatMap(([key, vars]) =>
      keysInFile(key).map((each) => [each, { vars }]),
    );
    return this.#file.write(Object.fromEntries(buckets));
  }

  /** Earlier versions kept secrets as text. One that can't be protected yet stays as it was found. */
  #protect(stored: Stored): Stored {
    if (!isSecret(stored) || typeof stored.value !== "string") return stored;
    return this.#encode(stored.name, stored.value, true) ?? stored;
  }
}

function objectionTo(name: string, value: unknown): string {
  if (!isValidName(name)) return "A name is letters, digits and underscores, and cannot start with a digit.";
  if (isReservedName(name)) return `${name} is managed by Tamsel and cannot be set here.`;
  if (typeof value !== "string" || !value) return "A value is needed.";
  // No process can be started with one, and the failure would quote the value.
  return value.includes("\0") ? "A value cannot hold a null character." : "";
}

function keysInFile(key: string): string[] {
  return [key, oldScopeKey(key)].filter(Boolean);
}

function isSecret({ secret }: Stored): boolean {
  return secret !== false;
}

function isStored(value: unknown): value is Stored {
  return isFields(value) && typeof value.name === "string";
}
