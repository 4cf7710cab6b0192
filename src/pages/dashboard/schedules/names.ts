/** What a schedule's project, model and connected apps are called. */

import type { ConnectorConnection } from "../../../common/contract/connectors.ts";
import type { Schedule } from "../../../common/contract/schedules.ts";
import { LABELS } from "../../../common/rules/approvals/agent-approvals.ts";
import { capitalised } from "../../../common/rules/capitalised.ts";
import { folderName, samePath } from "../../../common/rules/projects/folder-path.ts";
import { askConnectors } from "../../shared/connector-calls.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { choiceFor, ownState, state } from "../agents/index.ts";

export const known = ownState(() => ({
  /** The Default project's folder, used while no listed project names it. */
  defaultPath: "",
  accounts: [] as ConnectorConnection[],
  /** False until the connected apps have been read once. */
  hasApps: false,
}));

const isDefault = ({ id, isDefault }: { id: string; isDefault?: boolean }) =>
  isDefault === true || id === "default";

export const defaultPath = (): string => state.spaces.find(isDefault)?.path || known.defaultPath;

/** All projects but the Default project. */
export const otherProjects = () =>
  state.spaces.filter((space) => !isDefault(space) && space.path && !samePath(space.path, defaultPath()));

/** The folder of the project that the Agents view has open. */
export const openProjectPath = (): string =>
  state.spaces.find(({ id }) => id === state.activeSpaceId)?.path ?? "";

export function projectName(repoPath: string): string {
  if (repoPath === defaultPath()) return "Default";
  return state.spaces.find(({ path }) => samePath(path, repoPath))?.name || folderName(repoPath);
}

/** "~/work" for a folder in somebody's home. */
export const tildePath = (folder: string): string => folder.replace(/^\/(?:Users|home)\/[^/]+(?=\/|$)/, "~");

export async function findDefaultPath(): Promise<void> {
  if (defaultPath()) return;
  const answer = await answerOf(window.zpAgent.defaultProject());
  if (answer.ok) known.defaultPath = answer.path;
}

/** A schedule's approval level. Empty for one that continues a chat, since that chat has its own. */
export const levelLabel = ({ target, template }: Schedule): string =>
  target === "new-chat" ? LABELS[template.approvalLevel] : "";

export const modelLabel = (choiceId: string): string => choiceFor(choiceId)?.label || labelFromId(choiceId);

/**
 * A model's name, made from its id while no list names it: "claude:claude-opus-4-1[1m]" becomes "Opus 4.1
 * (1M)".
 */
export function labelFromId(choiceId: string): string {
  const [cli = "", ...rest] = choiceId.split(":");
  const raw = rest.join(":") || cli;
  if (!raw) return "Agent";
  const isLong = /\[1m\]$/i.test(raw);
  const pieces = raw
    .replace(/\[[^\]]*\]$/, "")
    .replace(new RegExp(`^${RegExp.escape(cli)}-`), "")
    .split("-")
    .filter(Boolean);
  const isNumber = (piece: string) => /^\d+$/.test(piece);
  const name = pieces.filter((piece) => !isNumber(piece)).map(capitalised);
  const version = pieces.filter(isNumber).join(".");
  return [...name, version, isLong && "(1M)"].filter(Boolean).join(" ") || raw;
}

export async function readApps(): Promise<void> {
  const answer = await askConnectors("state");
  if (!answer.ok) return;
  Object.assign(known, { accounts: answer.connections, hasApps: true });
}

/** "Gmail (Ada)" */
export function appName(id: string): string {
  const account = known.accounts.find((one) => one.id === id);
  if (!account) return "A removed app";
  const { name, label, identity } = account;
  const owner = label || identity.displayName;
  return owner ? `${name} (${owner})` : name;
}

export function appsText({ connectorConnectionIds: ids }: Schedule): string {
  return ids.map(appName).join(", ") || "None";
}
