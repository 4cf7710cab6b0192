/**
 * The user's workspaces and which of them is current. They live in the page's store: no project's folder knows them.
 */

import type { Answer, Done } from "../../../../../common/contract/answers.ts";
import { oneLine } from "../../../../../common/rules/one-line.ts";
import { guarded } from "../../../../shared/guarded.ts";
import { textsByKey } from "../stored-values.ts";
import { PERSONAL_WORKSPACE } from "./workspace-rules.ts";

export interface Workspace {
  /** `personal`, or 32 hex digits: the main process names a folder after the id, and takes no other form. */
  id: string;
  name: string;
}

interface WorkspaceChange {
  reason: "list" | "select" | "removed";
  current: string;
}

/**
 * Stores values as JSON. Neither function fails: what can't be read is undefined, and what can't be written
 * lasts only for this run.
 */
interface JsonStorage {
  read(key: string): unknown;
  write(key: string, value: unknown): unknown;
}

const MADE_KEY = "tamsel.workspace.local";
const CURRENT_KEY = "tamsel.workspace.current";
const PERSONAL_NAME_KEY = "tamsel.workspace.defaultName";
const PERSONAL_REMOVED_KEY = "tamsel.workspace.defaultRemoved";
const LAST_PROJECT_KEY = "tamsel.workspace.lastProject";

export const NAME_MAX = 60;
const NAME_ENDING = "-workspace";
const GONE = { ok: false, error: "That workspace is gone." } as const;

export class WorkspaceStore {
  readonly #storage: JsonStorage;
  readonly #listeners = new Set<(change: WorkspaceChange) => void>();
  readonly #lastProjects: Record<string, string>;
  #made: Workspace[];
  #personalName: string;
  #personalRemoved: boolean;
  #ownerName = "";
  #currentId: unknown;

  constructor(storage: JsonStorage) {
    this.#storage = storage;
    this.#made = cleanList(storage.read(MADE_KEY));
    this.#personalName = cleanName(storage.read(PERSONAL_NAME_KEY));
    // There is always one workspace, even when the list of the others was lost.
    this.#personalRemoved = storage.read(PERSONAL_REMOVED_KEY) === true && this.#made.length > 0;
    this.#lastProjects = textsByKey(storage.read(LAST_PROJECT_KEY));
    this.#currentId = storage.read(CURRENT_KEY);
  }

  /** The personal one first, then the others as they were made. */
  list(): Workspace[] {
    const personal = { id: PERSONAL_WORKSPACE, name: this.#personalName || nameFor(this.#ownerName) };
    return this.#personalRemoved ? [...this.#made] : [personal, ...this.#made];
  }

  knownIds(): Set<string> {
    return new Set(this.list().map(({ id }) => id));
  }

  find(id: unknown): Workspace | undefined {
    return this.list().find((workspace) => workspace.id === id);
  }

  current(): Workspace {
    return this.find(this.#currentId) ?? this.list()[0]!;
  }

  /** Without an id, the first workspace. False for one that does not exist. */
  select(id = ""): boolean {
    const wanted = id ? this.find(id) : this.list()[0];
    if (wanted && wanted.id !== this.current().id) this.#makeCurrent(wanted.id, "select");
    return wanted !== undefined;
  }

  /** The new workspace becomes the current one. */
  create(typedName: string): Answer<{ workspace: Workspace }> {
    const checked = checkName(typedName, this.list());
    if (!checked.ok) return checked;
    const workspace = { id: crypto.randomUUID().replaceAll("-", ""), name: checked.name };
    this.#saveMade([...this.#made, workspace]);
    this.#tell("list");
    this.select(workspace.id);
    return { ok: true, workspace };
  }

  rename(id: string, typedName: string): Answer<{ workspace: Workspace }> {
    const before = this.find(id);
    if (!before) return GONE;
    const others = this.list().filter((other) => other.id !== id);
    const checked = checkName(typedName, others);
    if (!checked.ok) return checked;
    const workspace = { id, name: checked.name };
    if (workspace.name === before.name) return { ok: true, workspace };

    if (id === PERSONAL_WORKSPACE) {
      this.#personalName = workspace.name;
      this.#storage.write(PERSONAL_NAME_KEY, workspace.name);
    } else {
      this.#saveMade(this.#made.map((made) => (made.id === id ? workspace : made)));
    }
    this.#tell("list");
    return { ok: true, workspace };
  }

  remove(id: string): Done {
    if (!this.find(id)) return GONE;
    if (this.list().length === 1) return { ok: false, error: "Keep at least one workspace." };
    const wasCurrent = id === this.current().id;

    if (id === PERSONAL_WORKSPACE) {
      this.#personalRemoved = true;
      this.#storage.write(PERSONAL_REMOVED_KEY, true);
    } else {
      this.#saveMade(this.#made.filter((made) => made.id !== id));
    }
    delete this.#lastProjects[id];
    this.#storage.write(LAST_PROJECT_KEY, this.#lastProjects);

    if (wasCurrent) this.#makeCurrent(this.current().id, "removed");
    else this.#tell("list");
    return { ok: true };
  }

  /** The account's display name, after which the personal workspace is called until the user names it. */
  setOwnerName(name: string): void {
    const before = this.find(PERSONAL_WORKSPACE)?.name;
    this.#ownerName = name;
    if (this.find(PERSONAL_WORKSPACE)?.name !== before) this.#tell("list");
  }

  rememberSpace(workspaceId: string, spaceId: string): void {
    if (this.#lastProjects[workspaceId] === spaceId) return;
    this.#lastProjects[workspaceId] = spaceId;
    this.#storage.write(LAST_PROJECT_KEY, this.#lastProjects);
  }

  rememberedSpace(workspaceId: string): string | null {
    return this.#lastProjects[workspaceId] ?? null;
  }

  onChange(listener: (change: WorkspaceChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #saveMade(made: Workspace[]): void {
    this.#made = made;
    this.#storage.write(MADE_KEY, made);
  }

  #makeCurrent(id: string, reason: WorkspaceChange["reason"]): void {
    this.#currentId = id;
    this.#storage.write(CURRENT_KEY, id);
    this.#tell(reason);
  }

  #tell(reason: WorkspaceChange["reason"]): void {
    for (const listener of this.#listeners) guarded(() => listener({ reason, current: this.current().id }));
  }
}

function nameFor(owner: string): string {
  const firstWord = /\S+/.exec(owner)?.[0];
  return firstWord ? firstWord.slice(0, NAME_MAX - NAME_ENDING.length) + NAME_ENDING : "My workspace";
}

function checkName(typed: string, others: Workspace[]): Answer<{ name: string }> {
  const name = oneLine(typed);
  if (!name) return { ok: false, error: "Give the workspace a name." };
  if (name.length > NAME_MAX) return { ok: false, error: `Use ${NAME_MAX} characters or fewer.` };
  const taken = others.some((other) => other.name.toLowerCase() === name.toLowerCase());
  return taken ? { ok: false, error: `You already have a workspace called “${name}”.` } : { ok: true, name };
}

function cleanList(stored: unknown): Workspace[] {
  const kept = new Map<string, Workspace>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    const id = entry?.id;
    const name = cleanName(entry?.name);
    if (typeof id === "string" && /^[0-9a-f]{32}$/.test(id) && name && !kept.has(id))
      kept.set(id, { id, name });
  }
  return [...kept.values()];
}

function cleanName(stored: unknown): string {
  return typeof stored === "string" ? stored.trim().slice(0, NAME_MAX) : "";
}
