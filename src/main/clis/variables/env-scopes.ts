import type { EnvScope } from "../../../common/contract/records/clis.ts";
import { parseJson } from "../../../common/rules/loose-json.ts";

/** A scope as it may arrive. `workspaceId` is what `worktreeId` was called in earlier versions. */
export interface Scope {
  repoPath?: string;
  chatId?: string;
  worktreeId?: string;
  workspaceId?: string;
}

type KeyParts = [kind: string, repoPath: string, id: string];

/** The scopes a chat reads, broadest first, so that a later one wins. */
export function chatScopes(repoPath: string, worktreeId = "", chatId = ""): EnvScope[] {
  if (!repoPath) return [];
  return [
    { repoPath, worktreeId: "" },
    ...(worktreeId ? [{ repoPath, worktreeId }] : []),
    ...(chatId ? [{ repoPath, chatId }] : []),
  ];
}

/** A JSON list, which keeps path and id apart whatever the path holds. Empty for a scope without a project. */
export function scopeKey({ repoPath, chatId, worktreeId, workspaceId }: Scope): string {
  if (!repoPath) return "";
  return chatId
    ? keyOf(["chat", repoPath, chatId])
    : keyOf(["wt", repoPath, worktreeId ?? workspaceId ?? ""]);
}

/** Where earlier versions look for a project's or a row's variables. Empty for any other key. */
export function oldScopeKey(key: string): string {
  return withKind(key, "wt", "ws");
}

/** Empty for a key that is not an old one. */
export function renamedScopeKey(oldKey: string): string {
  return withKind(oldKey, "ws", "wt");
}

/** The key once a project has moved; the same key when it belongs to another project. */
export function movedScopeKey(key: string, from: string, to: string): string {
  const parts = partsOf(key);
  return parts?.[1] === from ? keyOf([parts[0], to, parts[2]]) : key;
}

/** Whether the key belongs to this scope. A project also holds the keys of its rows and chats. */
export function belongsIn(key: string, scope: Scope): boolean {
  const isWhole = !scope.chatId && !(scope.worktreeId ?? scope.workspaceId);
  return isWhole ? partsOf(key)?.[1] === scope.repoPath : key === scopeKey(scope);
}

function withKind(key: string, from: string, to: string): string {
  const parts = partsOf(key);
  return parts?.[0] === from ? keyOf([to, parts[1], parts[2]]) : "";
}

function keyOf(parts: KeyParts): string {
  return JSON.stringify(parts);
}

function partsOf(key: string): KeyParts | null {
  const parts = parseJson(key);
  return Array.isArray(parts) && parts.length === 3 ? (parts as KeyParts) : null;
}
