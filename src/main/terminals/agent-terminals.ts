/** Agent CLIs that run in a terminal of their own, each in a prepared session and on a login. */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { PreparedSession } from "../../common/contract/records/project.ts";
import type { AgentTerminal, TerminalReview } from "../../common/contract/records/terminals.ts";
import { TERMINAL_WRITE_CHARS } from "../../common/contract/terminal-input.ts";
import type { NewTerminal } from "../../common/contract/terminals.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { CancelTimer } from "../base/clock.ts";
import type { Host } from "../base/host.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import type { Environment } from "../base/system.ts";
import { type AgentLogins, type Clis, terminalWord } from "../clis/index.ts";
import type { Memory } from "../memory/index.ts";
import type { Projects } from "../projects/index.ts";
import { SessionMonitor } from "../usage/index.ts";
import { NOT_FOUND, NOT_STARTED, TerminalSession, type TerminalUse } from "./terminal-session.ts";

const { members } = zpAgent;

/** Typed at once, the line would mix with what the shell prints as it starts. */
const LAUNCH_DELAY_MS = 700;
/** A terminal cuts a longer line, on macOS at 1,024 bytes, unless the shell's own line editor is reading it. */
const MOST_TYPED_BYTES = 1000;
const MOST_NAME_CHARS = 80;
const MOST_SPACE_ID_CHARS = 200;
const CONTROL_CHARACTERS = /[^\P{Cc}\t\n]/gu;

/** What the review of an agent's turns knows of its terminal. */
export interface ReviewedSession extends PreparedSession {
  loginId: string;
  startedAt: number;
  /** Aborted when the terminal is closed. */
  closed: AbortSignal;
  tell(review: TerminalReview): void;
  /** Gives the agent a message. False when it wasn't waiting for one. */
  send(text: string): Promise<boolean>;
}

export interface SessionReviews {
  openSession(session: ReviewedSession): { turnEnded(): Promise<void> };
}

export interface AgentTerminalNeeds {
  projects: Pick<Projects, "prepareSession">;
  clis: Pick<Clis, "coderCommand"> & { logins: Pick<AgentLogins, "envFor"> };
  memory?: Pick<Memory, "openSession">;
  reviews?: SessionReviews;
  /** Answers the variables of the agents' commands, with their folder as `PATH`. */
  installCommands?(): Environment;
}

type Facts = Omit<AgentTerminal, "id" | "status">;

interface Held {
  session: TerminalSession;
  summary(): AgentTerminal;
  monitor: SessionMonitor;
  /** Every folder that the agent works in. */
  folders: string[];
  cancelLaunch?: CancelTimer;
  closing: AbortController;
}

export function createAgentTerminals(host: Host, needs: AgentTerminalNeeds, use: TerminalUse) {
  const { projects, clis } = needs;
  const terminals = new Map<string, Held>();
  let visibleId = "";
  const list = () => [...terminals.values()].map(({ summary }) => summary());
  const running = () => list().filter(({ status }) => status === "running");

  async function create(request: NewTerminal): Promise<Answer<{ terminal: AgentTerminal }>> {
    const repoPath = typeof request.cwd === "string" && request.cwd ? resolve(request.cwd) : "";
    const prepared = await projects.prepareSession({
      repoPath,
      cwd: textOf(request.cwd),
      agentName: textOf(request.agentName || request.title)
        .trim()
        .slice(0, MOST_NAME_CHARS),
      useWorktree: request.useWorktree !== false,
      fullPermissions: request.fullPermissions !== false,
      coderChoiceId: textOf(request.coderChoiceId),
      reviewerChoiceId: textOf(request.reviewerChoiceId),
      takenSlugs: running().flatMap((other) => (other.repoPath === repoPath ? [other.branchSlug] : [])),
    });
    if (!prepared.ok) return prepared;

    const id = `terminal-${randomUUID()}`;
    const facts = factsOf(prepared, textOf(request.spaceId), host.clock.now());
    const summary = (): AgentTerminal => ({ id, status: session.status, ...facts });
    const loginId = textOf(request.accountId);
    const login = clis.logins.envFor(prepared.coderCli, loginId);
    const memory = await needs.memory?.openSession({ ...prepared, id, loginId, login });
    const command = clis.coderCommand(prepared.coderChoiceId, {
      ...prepared,
      memoryText: memory?.memoryText,
    });
    const { PATH: folder, ...commands } = (command && needs.installCommands?.()) || {};
    const { line, variables } = typable(folder ? withFolder(folder, command) : command);
    const monitor = monitorFor(prepared, login, { id, facts });
    const closing = new AbortController();
    const review = needs.reviews?.openSession({
      ...prepared,
      loginId,
      startedAt: facts.startedAt,
      closed: closing.signal,
      tell(review) {
        Object.assign(facts, { review });
        host.pages.push(members.onReview, { id, ...review });
      },
      send: (text) => sendMessage(session, text, () => isWaiting(monitor, facts)),
    });
    monitor.on("turn-end", () => {
      memory?.turnEnded().catch((error) => host.errors.reportError("terminal-memory", error));
      review?.turnEnded().catch((error) => host.errors.reportError("terminal-review", error));
    });
    const session: TerminalSession = new TerminalSession(host, {
      cwd: prepared.cwd,
      cols: request.cols,
      rows: request.rows,
      env: { ...prepared.env, ...login, ...commands, ...variables },
      onData: (chunk) => host.pages.push(members.onTerminalData, { id, ...chunk }),
      onExit() {
        monitor.stop();
        use.ended(id);
        host.pages.push(members.onTerminalExit, summary());
      },
    });
    const folders = [prepared.repoPath, prepared.cwd, ...prepared.worktrees.map(({ path }) => path)];
    const held: Held = { session, summary, monitor, folders, closing };
    terminals.set(id, held);
    if (host.quit.isQuitting() || !(await session.start())) {
      terminals.delete(id);
      return NOT_STARTED;
    }
    if (prepared.coderCli) monitor.start();
    if (line) held.cancelLaunch = host.clock.after(LAUNCH_DELAY_MS, () => session.write(`${line}\r`));
    host.pages.push(members.onFocusSession, { id });
    return { ok: true, terminal: summary() };
  }

  /** The folder is named in the typed line, because a login shell may set its PATH anew. */
  function withFolder(folder: string, line: string): string {
    const word = terminalWord(folder, host.os);
    return host.os === "win32"
      ? `$env:Path = ${word} + ';' + $env:Path; ${line}`
      : `PATH=${word}:"$PATH" ${line}`;
  }

  /** With the project's memory in it a line can be too long to type, and then travels in a variable. */
  function typable(line: string): { line: string; variables?: Environment } {
    if (host.os === "win32" || Buffer.byteLength(line) <= MOST_TYPED_BYTES) return { line };
    return { line: 'eval "$TAMSEL_LAUNCH_LINE"', variables: { TAMSEL_LAUNCH_LINE: line } };
  }

  /** A CLI keeps its logs in its login's folder. */
  function monitorFor(
    { cwd, coderCli }: PreparedSession,
    login: Environment,
    { id, facts }: { id: string; facts: Facts },
  ) {
    return new SessionMonitor({ cwd, cli: coderCli, env: { ...host.env, ...login }, clock: host.clock })
      .on("state", ({ status, working }) => {
        Object.assign(facts, { agentStatus: status, agentWorking: working });
        host.pages.push(members.onState, { id, status, working });
      })
      .on("usage", ({ usage, bar }) => {
        Object.assign(facts, { usage, usageBar: bar });
        host.pages.push(members.onUsage, { id, usage, bar });
      });
  }

  /** Closes a terminal. Its worktree and branch stay, as they may hold work that was never committed. */
  async function close(id: string): Promise<void> {
    const held = terminals.get(id);
    terminals.delete(id);
    held?.cancelLaunch?.();
    held?.monitor.stop();
    held?.closing.abort();
    await held?.session.stop();
  }

  function operations(registry: PageRegistry): void {
    registry.handle(members.createTerminal, (_, request) => create(request).catch(refusalOf));
    registry.handle(members.listTerminals, () => ({ ok: true, terminals: list() }));
    registry.handle(members.attachTerminal, (_, id) => {
      const held = terminals.get(id);
      return held ? { ok: true, terminal: held.summary(), ...held.session.attach() } : NOT_FOUND;
    });
    registry.onNotice(members.writeTerminal, (_, { id, data }) => {
      const held = terminals.get(id);
      if (!held || typeof data !== "string") return;
      use.typed(id);
      held.session.write(data.slice(0, TERMINAL_WRITE_CHARS));
    });
    registry.onNotice(members.resizeTerminal, (_, { id, cols, rows }) =>
      terminals.get(id)?.session.resize(cols, rows),
    );
    registry.onNotice(members.setVisibleSession, (_, id) => {
      visibleId = textOf(id);
    });
    registry.handle(members.closeTerminal, (_, id) => {
      void close(id);
      return { ok: true };
    });
  }

  return {
    operations,
    list,
    close,
    folders: () => [...terminals.values()].flatMap(({ folders }) => folders),
    runningCount: () => running().length,
    isHidden: (id: string) => terminals.has(id) && id !== visibleId,
    sessionOf: (id: string) => terminals.get(id)?.session,
    stopAll: () => Promise.all([...terminals.keys()].map(close)),
  };
}

/**
 * Types a message to the agent as a paste, since otherwise its first line end would send it. The text is a
 * model's, which may have read a stranger's words. So no character in it may end the paste, and it never goes
 * to a bare shell, which would run it.
 */
async function sendMessage(
  session: TerminalSession,
  text: string,
  isAwaited: () => boolean,
): Promise<boolean> {
  if (!(await session.isBusy()) || !isAwaited()) return false;
  session.write(`\x1b[200~${text.replace(CONTROL_CHARACTERS, "")}\x1b[201~\r`);
  return true;
}

/** Whether the agent waits for a message. In the middle of a turn, Enter might say yes to a question. */
function isWaiting(monitor: SessionMonitor, facts: Facts): boolean {
  monitor.tick();
  return facts.agentStatus === "idle" || facts.agentStatus === "shell";
}

function factsOf(prepared: PreparedSession, spaceId: string, startedAt: number): Facts {
  const { cwd, repoPath, worktreePath, branchSlug, agentName, coderChoiceId, reviewerChoiceId, notes } =
    prepared;
  return {
    cwd,
    repoPath,
    worktreePath,
    branchSlug,
    agentName,
    coderChoiceId,
    reviewerChoiceId,
    notes,
    usageBar: "",
    usage: null,
    agentStatus: "",
    agentWorking: false,
    review: null,
    spaceId: spaceId.slice(0, MOST_SPACE_ID_CHARS),
    title: agentName || "terminal",
    startedAt,
  };
}
