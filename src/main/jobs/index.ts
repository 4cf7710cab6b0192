/** Long commands that an agent hands over: the turn that waits for them, their reports, and the list of all that run. */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { answerWith, type PageRegistry } from "../base/page-registry.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import type { Chats } from "../chats/index.ts";
import { type AgentShell, gitBashOf } from "../clis/index.ts";
import type { Helpers } from "../helpers/index.ts";
import type { Notifications } from "../notifications/index.ts";
import type { Preview } from "../preview/index.ts";
import { type FolderUser, isInside } from "../projects/index.ts";
import type { AgentCommand, Tools } from "../tools/index.ts";
import type { TurnParticipant, Turns } from "../turns/index.ts";
import { createBackgroundTasks, serverRow } from "./background-tasks.ts";
import { chatJobs } from "./chat-jobs.ts";
import { createJobWatch } from "./job-watch.ts";
import { createJobParticipant } from "./participant.ts";
import { addressOf, projectOf, rootOf } from "./records/job-place.ts";
import { reportSettled } from "./report-turn.ts";

const MAX_SCANNED_PROJECTS = 200;
const MAX_CLEARED_IDS = 5000;

export interface JobsNeeds extends Pick<Notifications, "notifyAgentChat">, Pick<Preview, "devServers"> {
  chats: Chats;
  turns: Turns;
  shell: AgentShell;
  /** The Tasks list shows them too. */
  helpers: Pick<Helpers, "list" | "clearEnded">;
  commandsOf: Tools["offered"];
  /** Called when the window has named its projects. */
  rememberProjects(repoPaths: string[]): unknown;
}

export interface Jobs extends Domain {
  readonly command: AgentCommand;
  readonly participant: TurnParticipant;
  readonly folderUser: FolderUser;
  /** Ends every job and background task, and reports none of them. */
  stopRunning(): void;
}

export function createJobs(host: Host, needs: JobsNeeds): Jobs {
  const { chats, turns, shell, helpers, devServers, commandsOf, notifyAgentChat } = needs;
  const folders = { jobsDir: join(host.dataDir, "jobs"), indexDir: join(host.dataDir, "background-tasks") };
  const jobsOf = (address: ChatAddress) => chatJobs(folders, address);
  const variablesOf = (address: ChatAddress) => ({
    ...jobsOf(address).variables,
    ...(host.os === "win32" && { TAMSEL_JOB_SHELL: gitBashOf(host.env, host.home) }),
  });

  const watch = createJobWatch({
    clock: host.clock,
    reportError: host.errors.reportError,
    work: turns.work,
    jobsOf,
    isBusy: turns.isAnswering,
    onSettled: (address, settled, errands) =>
      reportSettled(
        { chats, turns, notifyAgentChat, jobs: jobsOf(address), isQuitting: host.quit.isQuitting },
        address,
        { settled, errands },
      ),
    onChange: (chatId, running) => chats.sendChatEvent(chatId, { kind: "job-running", running }),
  });
  const { participant, release } = createJobParticipant(host, {
    chats,
    turns,
    watch,
    jobsOf,
    commandsOf,
    notifyAgentChat,
  });

  const tasks = createBackgroundTasks({
    indexDir: folders.indexDir,
    clock: host.clock,
    listChats: chats.listChats,
    redactorFor: turns.redactorFor,
    runtimeFor: (address) => ({
      execPath: host.desktop.app.execPath,
      workerPath: toolScript(agentToolsDir(host.desktop.app.resourcesPath), "tamsel-job-cli"),
      env: shell.runEnv({ ...turns.userVariablesOf(address), ...variablesOf(address) }),
    }),
  });
  const serverOf = (id: string) => devServers().find((server) => server.id === id);
  const backgroundTasks = () => tasks.running().filter((task) => task.background);
  const runningIn = (holds: (path: string) => boolean) =>
    tasks
      .running()
      .filter(({ root, cwd = "" }) => [projectOf(root), cwd].some((path) => path && holds(path)));

  /** Finds what an earlier run of the app left behind. It gives way after each chat: there may be thousands. */
  async function scan(repoPaths: string[]): Promise<number> {
    for (const chatId of existsSync(folders.jobsDir) ? readdirSync(folders.jobsDir) : []) {
      await setImmediate();
      if (turns.isAnswering(chatId)) continue;
      try {
        const noted = projectOf(rootOf(folders.jobsDir, chatId));
        // The project's folder may have been renamed or moved since.
        const isHere = (repoPath: string) => chats.hasChat({ repoPath, chatId });
        const repoPath = isHere(noted) ? noted : (repoPaths.find(isHere) ?? noted);
        if (!repoPaths.includes(repoPath)) continue;
        const address = { repoPath, chatId };
        if (isHere(repoPath)) {
          jobsOf(address).removeOld(host.clock.now());
          watch.watch(address);
        } else if (chats.isDeleted(address)) jobsOf(address).removeEnded();
      } catch (error) {
        host.errors.reportError("job-scan", error);
      }
    }
    watch.poll();
    return watch.count();
  }

  function operations(registry: PageRegistry): void {
    const { members } = zpAgent;
    registry.handle(members.chatRelease, (_, { chatId }) => release(chatId));
    registry.handle(members.jobWatchScan, async (_, payload) => {
      const repoPaths = listOf(payload.repoPaths).slice(0, MAX_SCANNED_PROJECTS).map(textOf).filter(Boolean);
      needs.rememberProjects(repoPaths);
      return { ok: true, watching: await scan(repoPaths) };
    });
    registry.handle(members.backgroundTasks, () =>
      answerWith(async () => {
        const titled = helpers
          .list()
          .map(async (view) => ({ ...view, chatTitle: await tasks.titleOf(view) }));
        return {
          tasks: [...(await tasks.list()), ...devServers().map(serverRow)],
          agents: await Promise.all(titled),
        };
      }),
    );
    registry.handle(members.stopBackgroundTask, (_, { id }) =>
      answerWith(() => {
        const server = serverOf(id);
        if (server) server.stop();
        else tasks.stop(id);
      }),
    );
    registry.handle(members.stopAllBackgroundTasks, () =>
      answerWith(() => ({ stopped: tasks.stopEach(backgroundTasks()) })),
    );
    registry.handle(members.restartBackgroundTask, (_, { id }) =>
      answerWith(async () => ({ status: await tasks.restart(id) })),
    );
    registry.handle(members.backgroundTaskLog, (_, { id }) =>
      answerWith(() => ({ text: serverOf(id)?.log() ?? tasks.log(id) })),
    );
    registry.handle(members.clearEndedBackgroundTasks, (_, { ids }) =>
      answerWith(() => {
        const meant = ids?.slice(0, MAX_CLEARED_IDS);
        return { cleared: tasks.clearEnded(meant), agents: helpers.clearEnded(meant) };
      }),
    );
  }

  return {
    command: {
      name: "tamsel-job",
      wrapperComment: [
        "Written by Tamsel. Lets an agent run long commands and servers that",
        "Tamsel watches and reports back on.",
      ],
      variables: ({ address }) => variablesOf(address),
    },
    participant,
    folderUser: {
      worksIn: (folder) => (runningIn((path) => isInside(path, folder)).length > 0 ? "server" : undefined),
      deleted: ({ covers }) => tasks.stopEach(runningIn(covers)),
    },
    stopRunning() {
      const running = tasks.running();
      tasks.stopEach(running);
      for (const { root } of running) participant.stop?.(addressOf(root), "all");
    },
    operations,
    running: () => ({
      tasks: backgroundTasks().length,
      jobs: tasks.running().some(({ background }) => !background),
    }),
    startSteps: { afterWindow: { "ended tasks": () => tasks.clearEnded() } },
    quitSteps: {
      stopIntake: { watch: watch.stop },
      // A chat's jobs go on, and the next start picks them up.
      release: { "background tasks": () => tasks.stopEach(backgroundTasks()) },
    },
  };
}
