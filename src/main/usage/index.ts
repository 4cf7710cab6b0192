/** What the agents cost: tokens from the saved chats, each login's allowances, and agents in terminals. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import { zpMenu } from "../../common/contract/menubar.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { loginFilter } from "../../common/rules/usage/usage-keys.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { killWhenAppDies } from "../base/programs/orphan-guard.ts";
import type { Chats } from "../chats/index.ts";
import type { Clis } from "../clis/index.ts";
import type { Engine } from "../engine/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { AgentUsageDay } from "./summary/cloud-days.ts";
import { createUsageSummaryReader } from "./summary/summary-reader.ts";
import { createUsageProjects } from "./usage-projects.ts";

export { SessionMonitor } from "./live/session-monitor.ts";

export interface UsageNeeds {
  chats: Pick<Chats, "onChatEvent" | "foldChats">;
  clis: Pick<Clis, "logins" | "shell">;
  engine: Pick<Engine, "museUsageOf" | "ownership">;
}

export interface Usage extends Domain {
  readonly projects: ReturnType<typeof createUsageProjects>;
  /** Notes the project of every message that is sent. */
  readonly participant: TurnParticipant;
  dailyUsage(question: { days?: number }): Promise<AgentUsageDay[]>;
}

export function createUsage(host: Host, { chats, clis, engine }: UsageNeeds): Usage {
  const { clock, dataDir, env, home } = host;
  const { logins, shell } = clis;
  const projects = createUsageProjects(join(dataDir, "agent-usage-projects.json"), host.errors.reportError);
  const summaries = createUsageSummaryReader(clock, join(dataDir, "agent-usage-rows.json"));
  const runsFolder = join(dataDir, "usage-runs");
  const quitting = new AbortController();
  let windowsReader: ReturnType<typeof loadWindowsReader> | undefined;

  async function loadWindowsReader() {
    const [{ createUsageWindowsReader }, { createSources }] = await Promise.all([
      import("./allowances/windows-reader.ts"),
      import("./allowances/sources.ts"),
    ]);
    const runs = { shell, clock, log: host.log, cwd: runsFolder, signal: quitting.signal };
    const sources = createSources({
      ...runs,
      ...logins,
      museUsageOf: engine.museUsageOf,
      env,
      home,
      onStart(child) {
        engine.ownership.ownChildProcess(child);
        killWhenAppDies(child);
      },
    });
    return createUsageWindowsReader({ logins, sources, clock, log: host.log });
  }

  async function usageWindows(payload: unknown) {
    try {
      windowsReader ??= loadWindowsReader();
      const [read, installed] = await Promise.all([windowsReader, logins.installed()]);
      quitting.signal.throwIfAborted();
      mkdirSync(runsFolder, { recursive: true, mode: 0o700 });
      return { ok: true as const, ...(await read(installed, Boolean(fieldsOf(payload).force))) };
    } catch (error) {
      host.log(`[usage] ${messageOf(error)}`);
      return { ok: false as const, error: "Could not read the usage windows." };
    }
  }

  async function usageSummary(payload: unknown) {
    const { repoPaths, login } = fieldsOf(payload);
    try {
      await chats.foldChats();
      const summary = await summaries.summariseUsage(repoPaths, loginFilter(login));
      const signedIn = summary.agents
        .flatMap((cli) => logins.list(cli))
        .map((login) => ({
          cli: login.cli,
          id: login.id,
          label: login.label,
          account: logins.accountOf(login),
        }));
      return { ok: true as const, summary, logins: signedIn };
    } catch (error) {
      return { ok: false as const, error: messageOf(error) };
    }
  }

  chats.onChatEvent(
    ({ kind }) => kind === "turn-end" && host.pages.push(zpMenu.members.onUsageChanged, undefined),
  );

  return {
    projects,
    participant: { name: "usage", begin: (turn) => void projects.remember(turn.address.repoPath) },
    dailyUsage: async ({ days }) => summaries.dailyUsage(await projects.list(), days),
    operations(registry) {
      registry.handle(zpAgent.members.usageSummary, (_, payload) => usageSummary(payload));
      registry.handle(zpMenu.members.usageSummary, (_, payload) => usageSummary(payload));
      registry.handle(zpAgent.members.usageWindows, (_, payload) => usageWindows(payload));
    },
    quitSteps: {
      release: { "usage runs": () => quitting.abort() },
      exit: { "usage thread": summaries.close },
    },
  };
}
