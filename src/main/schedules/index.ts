/** Work that the app starts by itself: schedules, and messages that repeat. Both run while the app is open. */
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Repeat } from "../../common/contract/records/chat-work.ts";
import {
  type RepeatCommand,
  type ScheduleInput,
  type SchedulerCall,
  zpScheduler,
} from "../../common/contract/schedules.ts";
import { listOf } from "../../common/rules/loose-json.ts";
import { PlainError, sentenceOf } from "../../common/rules/plain-error.ts";
import { isRecent } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import { showNonblockingError } from "../base/error-reports.ts";
import type { Host } from "../base/host.ts";
import type { Chats } from "../chats/index.ts";
import type { Cloud } from "../cloud/index.ts";
import type { Notifications } from "../notifications/index.ts";
import {
  ensureDefaultProject,
  type FolderUser,
  isDefaultProjectPath,
  isFolder,
  isInside,
  rewriteRootPath,
} from "../projects/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant, Turns } from "../turns/index.ts";
import { type ConnectorAccounts, checkAccounts } from "./accounts.ts";
import { createScheduleBridge } from "./command.ts";
import { createDiscards } from "./discards.ts";
import { createAgentRepeats } from "./repeats.ts";
import { createRunChecks } from "./run-checks.ts";
import { noticeOf, pausedNotice, scheduleRuns } from "./schedule-runs.ts";
import { createAgentSchedules } from "./schedules.ts";
import { createUsageCounts } from "./usage-counts.ts";

const TICK_MS = 15_000;
/** So long after the app's start, or the computer's wake, the disk of a missing folder may still come. */
const DISK_MS = 2 * 60_000;

export interface SchedulesNeeds extends Pick<Notifications, "showAgentNudge"> {
  chats: Chats;
  turns: Turns;
  cloud: Pick<Cloud, "hourly">;
  connectors: ConnectorAccounts;
}

export interface Schedules extends Domain {
  readonly command: AgentCommand;
  readonly participant: TurnParticipant;
  readonly folderUser: FolderUser;
  /** Removes what is kept for a deleted account. */
  forgetAccount(userId: string): void;
}

export function createSchedules(host: Host, needs: SchedulesNeeds): Schedules {
  const { os, home, clock, dataDir, account, desktop, analytics } = host;
  const { chats, turns, connectors, cloud, showAgentNudge } = needs;
  const report = host.errors.reportError;
  const checks = createRunChecks();
  /** Empty while the account is being deleted, so that nothing of it starts. */
  const ownerId = () => (account.isBeingDeleted() ? "" : (account.currentUser()?.sub ?? ""));
  // A dialog, because a lost schedule would be noticed only by what it doesn't do.
  const damaged = (sentence: string) =>
    showNonblockingError(
      desktop.dialog,
      "Some of your schedules may be lost",
      `${sentence} It is in ${dataDir}.`,
    );
  let awakeSince = clock.now();
  // The Default project is brought back when the user has deleted its folder.
  const projectExists = (path: string) =>
    isDefaultProjectPath(path, home) ? ensureDefaultProject(home).ok : isFolder(path);
  const isAway = (path: string) => isRecent(clock, awakeSince, DISK_MS) && !projectExists(path);
  const { isAnswering: isBusy, isWaiting } = turns;
  const shared = { clock, report, damaged, ownerId, isAway, isBusy, isWaiting };

  const schedules = createAgentSchedules({
    ...shared,
    os,
    file: join(dataDir, "agent-schedules.json"),
    projectExists,
    chatExists: chats.hasChat,
    checkAccounts: (row) => checkAccounts(connectors, row),
    asksUser: turns.asksUser,
    ...scheduleRuns({ chats, turns, connectors, checks }),
    changed: () => host.pages.push(zpScheduler.members.onChanged, { attention: schedules.attentionCount() }),
    finished(schedule, run) {
      const notice = noticeOf(schedule, run);
      if (notice) showAgentNudge(notice);
    },
    count: (kind, facts) => counts.schedule(kind, facts),
  });
  const repeats = createAgentRepeats({
    ...shared,
    file: join(dataDir, "agent-repeats.json"),
    readChat: chats.readChat,
    selectedAccounts: connectors.selectedForChat,
    send: ({ repoPath, chatId, connectorConnectionIds }, text, check) =>
      turns.send(checks.guard({ repoPath, chatId, text, connectorConnectionIds }, check), "schedule"),
    changed: (chatId) => chats.sendChatEvent(chatId, { kind: "repeat-changed" }),
    paused(repeat, why, isSent) {
      const notice = pausedNotice(repeat, why);
      showAgentNudge(notice);
      if (isSent) return;
      // Notifications may be off, and the unsent message has left no row in the chat.
      const text = `${notice.title}. ${why}`;
      chats.addRow(repeat, { role: "assistant", kind: "error", text });
    },
    count: (kind, facts) => counts.repeat(kind, facts),
  });
  const counts = createUsageCounts({
    hourly: cloud.hourly,
    ownerId,
    schedules: schedules.rows,
    repeats: repeats.rows,
  });
  chats.onChatEvent(({ kind, chatId }) => {
    if (kind === "asks-user") attempt(() => schedules.cardsChanged(chatId));
  });
  const discards = createDiscards({ clock, schedules, attempt });
  const bridge = createScheduleBridge({ schedules, chats, connectors, now: clock.now });

  function tick(): void {
    if (!ownerId()) return;
    attempt(schedules.tick);
    repeats.tick().catch(noteUnlessPlain);
    counts.refresh();
  }

  function attempt(work: () => unknown): void {
    try {
      work();
    } catch (error) {
      noteUnlessPlain(error);
    }
  }

  /** Reports a fault, unless it is a sentence for the user, which the page shows. */
  function noteUnlessPlain(error: unknown): void {
    if (!(error instanceof PlainError)) report("schedules", error);
  }

  function answerCall(call: SchedulerCall): void {
    if (call.op === "create") schedules.create(call.input);
    else if (call.op === "update") update(call.id, call.input);
    else if (call.op === "discard" || call.op === "keep") discards[call.op](call.id);
    else if (call.op === "seen") schedules.action(call.id, call.op, { runId: call.runId });
    else if (call.op === "options") schedules.action(call.id, call.op, { notify: call.notify });
    else if (call.op !== "list") schedules.action(call.id, call.op);
  }

  /** The chat that a schedule has made follows a change of its level, since no run works above its chat's. */
  function update(id: string, input: ScheduleInput): void {
    const before = schedules.list().find((row) => row.id === id)?.template.approvalLevel;
    const { repoPath, target, chatId, template } = schedules.update(id, input);
    const { approvalLevel } = template;
    if (target === "new-chat" && chatId && approvalLevel !== before)
      chats.setModels({ repoPath, chatId }, { approvalLevel });
  }

  async function repeatsAfter(sent: ChatAddress & RepeatCommand): Promise<Repeat[]> {
    const { repoPath, chatId, action } = sent;
    const address = { repoPath, chatId };
    if (action === "list") return repeats.list(address);
    if (action !== "save") return repeats.action(address, sent.id, action);
    const selected = await connectors.selectedForChat(address);
    const shown = listOf(sent.expectedConnectorConnectionIds);
    if (String(selected.map(({ id }) => id).sort()) !== String([...shown].sort()))
      throw new PlainError(
        "Connector selection changed. Close Repeat and open it again to review the accounts.",
      );
    return repeats.save(address, { ...sent });
  }

  async function answerRepeat(sent: ChatAddress & RepeatCommand) {
    const list = await repeatsAfter(sent);
    if (sent.action !== "list")
      analytics.track("agent_repeat_changed", { operation: sent.action, schedule_count: list.length });
    // The request is done already, so accounts that can't be read don't make it fail.
    const accounts = await connectors.selectedForChat(sent).catch(() => []);
    return {
      repeats: list,
      accounts: accounts.map(({ id, label, identity, providerId, status }) => ({
        id,
        status,
        label: label || identity.displayName || providerId,
      })),
    };
  }

  return {
    command: bridge.command,
    participant: {
      name: "schedules",
      begin(turn) {
        const isUsers = turn.trigger === "user" || turn.trigger === "phone";
        if (isUsers) attempt(() => schedules.userWroteIn(turn.address));
        const { made } = bridge.beginTurn(turn, { isUsers });
        return {
          ...checks.hooksFor(turn),
          beforeClosingRow() {
            for (const scheduleId of made.splice(0))
              turn.rows.add({
                role: "assistant",
                kind: "schedule",
                text: "Scheduled with Tamsel.",
                scheduleId,
              });
          },
        };
      },
      chatDeleted: ({ repoPath, chatId }) =>
        attempt(() =>
          repeats.changeEach(
            (row) => row.repoPath === repoPath && row.chatId === chatId,
            () => null,
          ),
        ),
    },
    folderUser: {
      moved({ source, destination }) {
        const moved = (path: string) => rewriteRootPath(path, source, destination);
        const follow = <Row extends { repoPath: string }>(row: Row) => ({
          ...row,
          repoPath: moved(row.repoPath),
        });
        const isMeant = ({ repoPath }: { repoPath: string }) => isInside(repoPath, source);
        attempt(() =>
          schedules.changeEach(isMeant, ({ place, ...row }) => ({
            ...follow(row),
            place: place && { ...place, cwd: moved(place.cwd) },
          })),
        );
        attempt(() => repeats.changeEach(isMeant, follow));
      },
      deleted({ repoPaths }) {
        const isMeant = ({ repoPath }: { repoPath: string }) => repoPaths.includes(repoPath);
        // The folder may come back from the Trash, so the instructions stay.
        attempt(() => schedules.changeEach(isMeant, (row) => ({ ...row, enabled: false })));
        attempt(() => repeats.changeEach(isMeant, () => null));
      },
    },
    forgetAccount(userId) {
      schedules.forgetOwner(userId);
      repeats.forgetOwner(userId);
    },

    operations(registry) {
      registry.handle(
        zpScheduler.members.call,
        (_, call) =>
          answer("Schedules could not be read or saved.", async () => {
            answerCall(call);
            return { schedules: schedules.list(), attention: schedules.attentionCount() };
          }),
        { refused: { ok: false, error: "Manage schedules from the Tamsel window." } },
      );
      registry.handle(
        zpAgent.members.chatRepeat,
        (_, sent) =>
          answer("Repeats could not be read or saved. Check this chat and its connector accounts.", () =>
            answerRepeat(sent),
          ),
        { refused: { ok: false, error: "Manage repeats from the Tamsel dashboard." } },
      );
    },
    startSteps: {
      afterWindow: {
        clock() {
          host.quit.cancelOnQuit(clock.every(TICK_MS, tick));
          host.quit.cancelOnQuit(
            desktop.power.on("resume", () => {
              awakeSince = clock.now();
              tick();
            }),
          );
          tick();
        },
      },
    },
    quitSteps: {
      stopIntake: { removals: discards.finish, repeats: repeats.stop, schedules: schedules.stop },
    },
  };

  async function answer<Facts extends object>(
    otherwise: string,
    work: () => Promise<Facts>,
  ): Promise<Answer<Facts>> {
    try {
      return { ok: true, ...(await work()) };
    } catch (error) {
      noteUnlessPlain(error);
      return { ok: false, error: sentenceOf(error, otherwise) };
    }
  }
}
