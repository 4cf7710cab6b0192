/** Schedules and repeats beside opened chats, with the real command run from the source. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { turnedClock } from "../../../test/clock.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { AgentNudge } from "../../common/contract/records/backend.ts";
import { type Schedule, type SchedulerCall, zpScheduler } from "../../common/contract/schedules.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import type { Host } from "../base/host.ts";
import { senderFrom } from "../base/page-calls.fixture.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { createChatNotices } from "../notifications/chat-notices.ts";
import { createTools } from "../tools/index.ts";
import type { OpenAgents } from "../turns/agents.fixture.ts";
import type { ConnectorAccounts } from "./accounts.ts";
import { createSchedules } from "./index.ts";

export const SCHEDULE_SCRIPT = join(import.meta.dirname, "tamsel-schedule-cli.tool.ts");

const noAccounts: ConnectorAccounts = {
  accountsFor: async () => [],
  selectedForChat: async () => [],
  selectForChat: async () => {},
};

/** Ada is signed in, and the schedules' clock moves only when it is turned. */
export async function schedulesBeside(app: OpenAgents, connectors = noAccounts) {
  const clock = turnedClock(Date.now());
  const notices: AgentNudge[] = [];
  const counted: string[] = [];
  const resourcesPath = join(app.host.dataDir, "resources");
  writeWhole(
    toolScript(agentToolsDir(resourcesPath), "tamsel-schedule-cli"),
    `import "${pathToFileURL(SCHEDULE_SCRIPT)}";`,
  );
  const desktop = {
    ...app.host.desktop,
    power: { on: () => () => {} },
    app: { execPath: process.execPath, resourcesPath },
  };
  const account = { ...app.host.account, currentUser: () => ({ sub: "ada" }) };
  const host = { ...app.host, clock, desktop, account } as unknown as Host;
  const hourly = { add: (_: string, ...count: unknown[]) => counted.push(count.join(" ")), setSnapshot() {} };
  const chatNotices: AgentNudge[] = [];
  const { participant } = createChatNotices(host, {
    chats: app.chats,
    showAgentNudge: (notice) => chatNotices.push(notice),
    expectNudge() {},
  });
  const schedules = createSchedules(host, {
    ...app.rooms,
    connectors,
    cloud: { hourly },
    showAgentNudge: (notice) => notices.push(notice),
  });
  const tools = createTools(host, { commands: [schedules.command] });
  const participants = [
    tools.participant,
    ...Object.values(app.turns.participants),
    schedules.participant,
    participant,
  ];
  app.turns.setParticipants(participants);
  schedules.operations?.(app.registry);
  mkdirSync(host.dataDir, { recursive: true });
  await tools.startSteps?.serve?.sockets?.();
  schedules.startSteps?.afterWindow?.clock?.();

  return {
    clock,
    schedules,
    participants,
    notices,
    chatNotices,
    counted,
    call: (sent: SchedulerCall, from: "dashboard" | "onboarding" = "dashboard") =>
      app.registry.receiver.request(senderFrom(from), zpScheduler.members.call.name, [sent]) as Promise<
        Answer<{ schedules: Schedule[]; attention: number }>
      >,
    close() {
      tools.quitSteps?.stopIntake?.sockets?.();
      for (const step of Object.values(schedules.quitSteps?.stopIntake ?? {})) step();
    },
  };
}
