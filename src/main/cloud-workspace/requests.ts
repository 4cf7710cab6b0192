/** What the cloud service may ask of a workspace's worker, and what is kept of it. */
import { createHash } from "node:crypto";
import { fieldsOf } from "../../common/rules/loose-json.ts";

export interface CloudWorkerConfig {
  workspaceId: string;
  token: string;
  /** With 0 the system chooses. */
  port: number;
  maxRuntimeMs: number;
  root: string;
  stateDir: string;
  maxOutputBytes?: number;
  /** The agents' keys and logins. No command sees them. */
  agentEnv?: Record<string, string>;
  enabledAgents?: string[];
}

export type CloudRequest = { id: string; chatId: string } & (
  | { kind: "command"; command: string; verify: string }
  | { kind: "turn"; choiceId: string; text: string }
);

export type StopReason = "stopped" | "timed_out" | "interrupted";

export interface CloudRequestRecord extends Pick<CloudRequest, "id" | "chatId" | "kind"> {
  fingerprint: string;
  choiceId?: string;
  status: "running" | "succeeded" | "failed" | StopReason;
  startedAt: number;
  finishedAt?: number;
  result?: object;
}

/** The only kind of error whose message reaches the caller. */
export class HttpRefusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

const isId = (value: unknown): value is string => typeof value === "string" && /^[\w-]{1,80}$/.test(value);
const isText = (value: unknown, limit: number): value is string =>
  typeof value === "string" && value.length <= limit;
const isWhole = (value: unknown, least: number, most: number) =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most;

export function checkedConfig(value: unknown): CloudWorkerConfig {
  const { workspaceId, token, port, maxRuntimeMs, root, stateDir } = fieldsOf(value);
  const hasFolders = [root, stateDir].every((folder) => typeof folder === "string" && folder);
  const hasLimits = isWhole(port, 0, 65_535) && isWhole(maxRuntimeMs, 100, 86_400_000);
  if (!isId(workspaceId) || typeof token !== "string" || token.length < 32 || !hasFolders || !hasLimits)
    throw new Error("Invalid cloud worker configuration.");
  return value as CloudWorkerConfig;
}

/** The order of the fields is part of the fingerprint. */
export function normalizeRequest(body: unknown): CloudRequest {
  const { id, chatId, kind, command, verify = "", choiceId, text } = fieldsOf(body);
  if (!isId(id) || !isId(chatId)) throw new HttpRefusal(400, "Give the request and chat valid IDs.");
  if (kind === "command") {
    if (isText(command, 64_000) && command.trim() && isText(verify, 16_000))
      return { id, chatId, kind, command, verify };
    throw new HttpRefusal(400, "Give the cloud command valid text.");
  }
  if (kind !== "turn") throw new HttpRefusal(400, "Unknown cloud request.");
  const isChoice =
    typeof choiceId === "string" && /^(claude|codex|agy|grok|muse):[\w.:[\]-]{1,120}$/.test(choiceId);
  if (isChoice && isText(text, 64_000) && text.trim()) return { id, chatId, kind, choiceId, text };
  throw new HttpRefusal(400, "Give the cloud agent a model and a message.");
}

export function fingerprint(request: CloudRequest): string {
  return createHash("sha256").update(JSON.stringify(request)).digest("hex");
}
