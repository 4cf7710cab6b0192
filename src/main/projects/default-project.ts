/** The Default project takes the agents for which no project was chosen. Each team workspace has one of its own. */
import { mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Answer } from "../../common/contract/answers.ts";
import { inDocuments } from "../base/files/documents.ts";
import { reasonOf } from "../base/page-registry.ts";

const DEFAULT_PROJECT_ID = "default";
const DEFAULT_PROJECT_NAME = "Default";

/** Only an id of this form is ever used as a folder's name. */
const WORKSPACE_ID = /^[0-9a-f]{32}$/;

/** Makes the folder whenever it is missing, so one that the user has deleted comes back empty. */
export function ensureDefaultProject(
  home: string,
  workspaceId = "",
): Answer<{ id: string; name: string; path: string }> {
  const path = workspaceId ? workspaceDefaultPath(workspaceId, home) : defaultProjectPath(home);
  if (!path) return { ok: false, error: "That workspace id is not valid." };
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 });
  } catch (error) {
    return {
      ok: false,
      error: `Could not create the Default project folder at ${path}: ${reasonOf(error)}`,
    };
  }
  const id = workspaceId ? `${DEFAULT_PROJECT_ID}:${workspaceId}` : DEFAULT_PROJECT_ID;
  return { ok: true, id, name: DEFAULT_PROJECT_NAME, path };
}

export function defaultProjectPath(home: string): string {
  return join(inDocuments(home, ".tamsel"), "default");
}

export function isDefaultProjectPath(candidate: string, home: string): boolean {
  return candidate !== "" && resolve(candidate) === defaultProjectPath(home);
}

export function workspaceProjectsRoot(home: string): string {
  return join(inDocuments(home, ".tamsel"), "workspaces");
}

function workspaceDefaultPath(workspaceId: string, home: string): string | null {
  return WORKSPACE_ID.test(workspaceId) ? join(workspaceProjectsRoot(home), workspaceId) : null;
}
