/** Memory for an agent in a terminal, whose conversation the app knows only from its CLI's log. */

import type { PreparedSession } from "../../common/contract/records/project.ts";
import type { Host } from "../base/host.ts";
import type { Environment } from "../base/system.ts";
import type { WorkStep } from "../chats/index.ts";
import { type Git, getWorktreeStatus } from "../projects/index.ts";
import type { Turns } from "../turns/index.ts";
import { memoryHooks, setMemoryHooks } from "./commands/hook-settings.ts";
import { EXTRACT_TIMEOUT_MS, MemoryExtractor } from "./extract/extractor.ts";
import { TranscriptReader } from "./extract/transcript.ts";
import type { ProjectMemories } from "./project-memory.ts";
import { sessionBlock } from "./recall/block.ts";
import { updateBranchMemory } from "./store/notes.ts";
import { memoryOf } from "./store/place.ts";
import { uniqueList } from "./store/texts.ts";

const LOG_SLACK_MS = 60_000;

export interface AgentSession extends PreparedSession {
  id: string;
  loginId: string;
  login: Environment;
}

export interface SessionMemory {
  /** The memory block for the command line of a CLI that has no hook. Empty for one that has. */
  memoryText: string;
  turnEnded(): Promise<void>;
}

export async function openSessionMemory(
  host: Host,
  { turns, git, memories }: { turns: Turns; git: Git; memories: ProjectMemories },
  session: AgentSession,
): Promise<SessionMemory> {
  const {
    id,
    repoPath,
    cwd,
    branchSlug: branch,
    agentName,
    coderCli: cli,
    coderChoiceId: model,
    loginId,
  } = session;
  const { clock } = host;
  const place = await memoryOf(repoPath);
  await updateBranchMemory(place, branch, clock.now(), () => ({ agentName }));
  if (cli === "claude") await setMemoryHooks(cwd, memoryHooks(host.desktop.app), git);

  const env = { ...host.env, ...session.login };
  const log = new TranscriptReader({ cli, cwd, env, notBefore: clock.now() - LOG_SLACK_MS });
  const redactor = () => turns.redactorFor({ repoPath, chatId: "" });
  const steps: WorkStep[] = [];
  const extractor = new MemoryExtractor(host, {
    repoPath,
    key: branch,
    neighbours: memories.neighbours,
    runModel: (prompt) =>
      turns.cheapPass({
        kind: "terminal-memory",
        on: { choiceId: model, cwd, loginId },
        prompt,
        timeoutMs: EXTRACT_TIMEOUT_MS,
      }),
    facts: () => ({
      source: { sessionId: id, agentName, cli, model, branch },
      cwd,
      redact: redactor(),
    }),
    lastSteps: (count) => steps.slice(-count),
  });

  async function learn(): Promise<void> {
    const fresh = log.poll(redactor());
    steps.push(...fresh);
    await extractor.onTurnEnd(fresh);
  }

  async function recordFilesTouched(): Promise<void> {
    const trees = session.worktrees.length > 0 ? session.worktrees : [{ name: "", path: cwd }];
    const lists = trees.map(async ({ name, path }) => {
      const status = await getWorktreeStatus(git, path).catch(() => null);
      return (status?.files ?? []).map((file) => (name ? `${name}/${file.path}` : file.path));
    });
    const files = (await Promise.all(lists)).flat();
    if (files.length > 0)
      await updateBranchMemory(place, branch, clock.now(), ({ filesTouched }) => ({
        filesTouched: uniqueList([...filesTouched, ...files]),
      }));
  }

  return {
    memoryText: cli === "codex" ? await sessionBlock(place, branch, "") : "",
    async turnEnded() {
      await Promise.all([recordFilesTouched(), learn()]);
      await memories.maintain(repoPath);
    },
  };
}
