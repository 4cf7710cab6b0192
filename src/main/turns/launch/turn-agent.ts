import { isDeepStrictEqual } from "node:util";
import { makeFolderWithin } from "../../base/files/whole-file.ts";
import { isReadOnly, modePaths } from "../../clis/modes/index.ts";
import { chatScopes } from "../../clis/variables/index.ts";
import { type AgentOptions, CLAUDE_CHAT_ENV } from "../../engine/index.ts";
import { isInside, unlinkedStateFolder } from "../../projects/index.ts";
import { modeTold } from "../heard.ts";
import type { Launch } from "../participant.ts";
import { chatSecrets, toolCallMasker } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import { chatFolder, chatRunEnv } from "./run-env.ts";
import { shellLooks } from "./shell-looks.ts";
import { accessIn, settingsPlace } from "./turn-settings.ts";

/**
 * How a turn's agent is launched, and the secrets it is given. For the send and the start-ahead alike: a kept process
 * is taken only when its launch is exactly the same.
 */
export async function chatTurnLaunch(
  services: TurnServices,
  launch: Launch,
): Promise<{ options: AgentOptions; secrets: string[] }> {
  const { chats, models, variables, folders, participants, shell, git, folderSettings, isOn } = services;
  const { chat, settings } = launch;
  const { repoPath } = launch.address;
  const scopes = chatScopes(repoPath, chat.worktreeId, chat.id);
  const [additions] = await Promise.all([
    participants.together("launch", launch),
    shell.warmLoginPath(),
    variables.unlock(scopes),
  ]);
  const { choiceId, mode, effort, fast, ultrafast } = settings;
  const { told } = chats.threadKnowledge(chat);
  const secrets = [
    ...chatSecrets(services, repoPath, chat),
    ...additions.flatMap(({ secrets = [] }) => secrets),
  ];
  const ownDirs = chat.extraDirs.filter((folder) => folders.has(repoPath, folder));
  const cwd = chatFolder(services, repoPath, chat);
  const stateFolders = additions.flatMap(({ stateFolders = [] }) => stateFolders);
  const extraDirs = [
    ...new Set([
      ...ownDirs,
      ...additions.flatMap(({ extraDirs = [] }) => extraDirs),
      ...outOfReach(launch, cwd, stateFolders),
    ]),
  ];
  const options: AgentOptions = {
    ...Object.assign({}, ...additions.map(({ options }) => options)),
    choiceId,
    effort,
    fast,
    ultrafast,
    fallbackModel: isOn("agentBackupModel") ? models.claudeFallbackFor(choiceId) : "",
    ...accessIn(settings),
    modePaths: modePaths(repoPath, chat.id),
    trustsProject: folderSettings.isTrusted(settingsPlace(services, repoPath, chat).folder),
    maskSecrets: toolCallMasker(secrets),
    cwd,
    shellLooks: shellLooks(git, shell, cwd, mode, extraDirs),
    extraDirs,
    addedFolders: ownDirs,
    repositoriesInside: () => git.repositoriesLastFound(cwd),
    env: {
      ...chatRunEnv(services, repoPath, chat, variables.resolve(scopes)),
      ...Object.assign({}, ...additions.map(({ env }) => env)),
      ...CLAUDE_CHAT_ENV,
      // With the user's `CDPATH`, `cd api` could lead to a folder of that name elsewhere, though the user has
      // allowed something in the project's.
      CDPATH: "",
      TAMSEL_MANAGED_TURN: "1",
    },
    sessionId: chat.sessionId,
    copyOf: chats.threadToCopy(chat),
    standingSent: isDeepStrictEqual(told.mode, modeTold(settings)),
    warm: true,
    keptFor: chat.id,
    // The agent works until it is done or asks. Only Stop ends it.
    timeoutMs: 0,
  };
  // The app's commands mask the values of these in what an agent asks them to store.
  const masked = Object.entries(options.env ?? {}).filter(([, value = ""]) => secrets.includes(value));
  if (masked.length > 0)
    options.env = { ...options.env, TAMSEL_MASKED_VARIABLES: masked.map(([name]) => name).join(",") };
  return { options, secrets };
}

/**
 * The state folders that a sandbox would keep from the app's commands. It opens only the agent's own folder,
 * and those that are named.
 */
function outOfReach({ address, settings }: Launch, cwd: string, names: string[]): string[] {
  if (settings.full || isReadOnly(settings.mode)) return [];
  return names.flatMap((name) => {
    try {
      const folder = unlinkedStateFolder(address.repoPath, name);
      if (isInside(folder, cwd)) return [];
      makeFolderWithin(address.repoPath, folder);
      return folder;
    } catch {
      // The app's command will say what is wrong with the folder.
      return [];
    }
  });
}
