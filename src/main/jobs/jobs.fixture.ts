/** Jobs and plans beside opened chats, with their real commands and workers run from the source. */
import { execFile } from "node:child_process";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";
import type { Clock } from "../base/clock.ts";
import { systemClock } from "../base/clock.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import type { Host } from "../base/host.ts";
import type { Environment } from "../base/system.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { createPlans } from "../plans/index.ts";
import { type AgentCommand, createTools } from "../tools/index.ts";
import type { OpenAgents } from "../turns/agents.fixture.ts";
import { createJobs } from "./index.ts";
import { cancelJob, listJobs, readJob } from "./records/job-folder.ts";
import { isActive } from "./records/job-record.ts";

export const POSIX = { skip: process.platform === "win32" };
const SCRIPTS = {
  "tamsel-job-cli": join(import.meta.dirname, "tamsel-job-cli.tool.ts"),
  "tamsel-plan-cli": join(import.meta.dirname, "../plans/tamsel-plan-cli.tool.ts"),
};
/** The polls come forty times as often. */
const hurried: Clock = { ...systemClock, every: (ms, run) => systemClock.every(ms / 40, run) };

export function jobsBeside(app: OpenAgents, clock = hurried) {
  const { rooms, turns, shell } = app;
  const resourcesPath = join(app.host.dataDir, "resources");
  for (const [name, source] of Object.entries(SCRIPTS))
    writeWhole(toolScript(agentToolsDir(resourcesPath), name), `import "${pathToFileURL(source)}";`);
  const desktop = { ...app.host.desktop, app: { execPath: process.execPath, resourcesPath } };
  const host = { ...app.host, clock, desktop } as Host;
  const notices: unknown[] = [];
  const jobs = createJobs(host, {
    ...rooms,
    shell,
    rememberProjects() {},
    notifyAgentChat: (_, ...notice) => void notices.push(notice),
    devServers: () => [],
    helpers: { list: () => [], clearEnded: () => 0 },
    commandsOf: (agent): readonly AgentCommand[] => tools.offered(agent),
  });
  const plans = createPlans(rooms);
  const tools = createTools(host, { commands: [jobs.command, plans.command] });
  const participants = [
    tools.participant,
    jobs.participant,
    plans.participant,
    ...Object.values(turns.participants),
  ];
  turns.setParticipants(participants);
  jobs.operations?.(app.registry);
  for (const step of Object.values(jobs.startSteps?.prepare ?? {})) step();
  return { jobs, participants, notices, stopWatch: () => jobs.quitSteps?.stopIntake?.watch?.() };
}

/** `tamsel-job` as an agent with these variables types it. Rejects with what it printed as its error. */
export async function tamselJob(
  args: string[],
  { cwd, env }: { cwd?: string; env?: Environment },
): Promise<string> {
  const how = { cwd, env: { ...process.env, ...env, PATH: process.env.PATH } };
  return (await promisify(execFile)(process.execPath, [SCRIPTS["tamsel-job-cli"], ...args], how)).stdout;
}

export function ended(root: string, key: string) {
  return until(() => [readJob(root, key)].find((job) => !isActive(job)), `the end of ${key}`);
}

/** A command that runs until the file exists. */
export const untilFile = (name: string) => `until test -e ${name}; do sleep 0.05; done`;

/** Call it before the folder is made, so that the workers are gone before it is. */
export function leaveNoJobs(t: TestContext, roots: () => string[]): void {
  t.after(async () => {
    for (const root of roots())
      for (const { key } of listJobs(root).filter((job) => job.command)) {
        cancelJob(root, key);
        const { workerPid } = await ended(root, key);
        await until(() => !workerPid || !isRunning(workerPid));
      }
  });
}
