/*
 * Turns a chat's record and one turn's settings into the full set of options for its agent: model,
 * permissions, folders, environment and session. Whatever is derived here must come out the same
 * for the same chat and settings, or a process that was started ahead won't match the later send.
 */
import type { ChatRecord } from "../../../contract/records/chat.ts";
import { projectDir } from "../../../projects/index.ts";
import { CLAUDE_CHAT_ENV } from "../../engine/index.ts";
import { modePaths } from "../../modes/index.ts";
import { chatScopes } from "../../variables/index.ts";
import { toolCallMasker } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import type { ChatAgent, TurnSettings } from "./chat-agent.ts";
import { chatFolder, chatRunEnv } from "./run-env.ts";

/** For the send and the start-ahead alike: a kept process is taken only when its launch is exactly the same. */
export function chatTurnAgent(
  services: TurnServices,
  repoPath: string,
  chat: ChatRecord,
  settings: TurnSettings,
): ChatAgent {
  const { chats, engine, models, variables, folders, isOn } = services;
  // Full permissions come from `full` alone; an `approval` of "full" is passed on as empty.
  const { choiceId, mode, effort, fast, ultrafast, full, approval } = settings;
  // The standing text counts as sent only if both mode and `full` equal what is recorded here. No
  // record, or a change in either, makes it false.
  const told = chats.carriedContext(chat);
  // The same scopes feed the masker and the environment, so the secrets to mask are looked up
  // where the run's variables are.
  const scopes = chatScopes(repoPath, chat.worktreeId, chat.id);
  return engine.createAgent({
    choiceId,
    effort,
    fast,
    ultrafast,
    fallbackModel: isOn("agentBackupModel") ? models.claudeFallbackFor(choiceId) : "",
    mode,
    modePaths: modePaths(repoPath, chat.id),
    fullPermissions: full,
    approval: approval === "full" ? "" : approval,
    maskSecrets: toolCallMasker(variables.secretValues(scopes)),
    cwd: chatFolder(services, repoPath, chat),
    extraDirs: chat.extraDirs.filter((folder) => folders.has(repoPath, folder)),
    env: {
      ...chatRunEnv(services, repoPath, chat, variables.resolve(scopes)),
      ...CLAUDE_CHAT_ENV,
      TAMSEL_MANAGED_TURN: "1",
      TAMSEL_PLAN_FILE: projectDir(repoPath, "plans", `${chat.id.replaceAll(/[^\w.-]/g, "_")}.json`),
    },
    sessionId: chat.sessionId,
    standingSent: told?.mode === mode && told.full === full,
    warm: true,
    warmKey: chat.id,
    // The agent works until it is done or asks. Only Stop ends it.
    timeoutMs: 0,
  });
}
