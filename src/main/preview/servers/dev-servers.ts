/** Starts a folder's dev servers, waits until they answer, and stops them. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { basename, parse, resolve } from "node:path";
import type { Answer } from "../../../common/contract/answers.ts";
import type {
  DevServer,
  DevServerList,
  DevServerStart,
  DevServerState,
} from "../../../common/contract/records/preview.ts";
import { isLocalServer } from "../../../common/rules/preview/address.ts";
import { type CancelTimer, type Clock, within } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import { envIn } from "../../base/system.ts";
import type { AgentShell } from "../../clis/index.ts";
import { isInside } from "../../projects/index.ts";
import { createGroups } from "./groups.ts";
import { readOutput, type ServerOutput } from "./output.ts";
import { freePortNear, isOwnPort, isPortFree, mayHavePage, portAnswers } from "./ports.ts";
import { type DevServerEntry, listServers } from "./server-list.ts";

export interface DevServerParts {
  shell: AgentShell;
  clock: Clock;
  stateFile: string;
  onChange(state: DevServerState): void;
}

/** A dev server that starts or runs, for the list of all that runs in the app. */
export interface RunningServer extends Pick<DevServerState, "cwd" | "url"> {
  id: string;
  command: string;
  isStarting: boolean;
  startedAt: number;
  /** The end of its output. */
  log(): string;
  stop(): void;
}

/** A dev server, for as long as it starts or runs. */
interface Server {
  readonly entry: DevServerEntry;
  readonly state: DevServerState;
  readonly startedAt: number;
  /** Until the process exists, a second start gets the answer of the first. */
  launching?: Promise<DevServerStart>;
  /** The port that it wanted. It was taken, so the server was started once more, with another. */
  takenPort?: number;
  child?: ChildProcess;
  output?: ServerOutput;
  /**
   * Whether there may be a page at a port that the server names without an address. The port is asked only
   * once, since many servers log each request.
   */
  mayHavePage?: Promise<boolean>;
  cancelPoll?: CancelTimer;
}

const READY_TIMEOUT_MS = 90_000;
const READY_POLL_MS = 400;
/**
 * How long an address is waited for if the server has only named a port. That may be an API's, and the
 * address of the page that uses it may follow.
 */
const WHOLE_ADDRESS_MS = 10_000;
/**
 * The same if there is no page at that port. On a slow computer, a bundler takes that long to start beside
 * the API. Many an API has no page at all.
 */
const NO_PAGE_MS = 30_000;
const FOLDER_CHECK_MS = 5000;
/**
 * How long a port may take to answer for the list, which asks only once. A free port refuses at once, so only
 * a busy computer needs that long.
 */
const LIST_PROBE_MS = 3000;
/** How long an ended server's last output is waited for. A child of the server may hold it open. */
const LAST_OUTPUT_MS = 250;

export type DevServers = ReturnType<typeof createDevServers>;

export function createDevServers({ shell, clock, stateFile, onChange }: DevServerParts) {
  const servers = new Map<string, Server>();
  const groups = createGroups({ stateFile, clock });
  let cancelFolderWatch: CancelTimer | undefined;

  const keyOf = (folder: string, id: string) => `${folder}\n${id}`;
  const isOver = ({ state }: Server) => state.status === "error" || state.status === "stopped";
  const hasAnswered = ({ state }: Server) => state.status === "running" && !state.error;
  const serversIn = (folder: string) =>
    [...servers.values()].filter(({ state }) => isInside(state.cwd, folder));
  const holderOf = (port: number, besides?: Server) =>
    [...servers.values()].find((server) => server !== besides && server.state.port === port);

  /** Returns how many it stopped. */
  function stopWhere(isGone: (folder: string) => boolean): number {
    const found = [...servers.values()].filter(({ state }) => isGone(state.cwd));
    for (const server of found)
      finish(server, "stopped", "Its folder was removed from Tamsel, so the server was stopped.");
    return found.length;
  }

  async function list(folder: string): Promise<Answer & DevServerList> {
    const found = listServers(folder);
    if (!found.ok) return { ...found, servers: [] };
    return { ...found, servers: await Promise.all(found.servers.map((entry) => rowOf(folder, entry))) };
  }

  async function rowOf(folder: string, entry: DevServerEntry): Promise<DevServer> {
    const { id, name, source, port } = entry;
    const row = { id, name, source, port, url: "", isForeign: false };
    const state = servers.get(keyOf(folder, id))?.state;
    if (state) {
      const status = state.status === "running" ? "running" : "starting";
      return { ...row, status, port: state.port ?? port, url: state.url };
    }
    if (port === null || entry.autoPort || !(await isForeign(port))) return { ...row, status: "idle" };
    return { ...row, status: "running", url: urlAt(port), isForeign: true };
  }

  /** Whether somebody has started a server there by hand, or an agent has. */
  async function isForeign(port: number): Promise<boolean> {
    // A server that was just stopped here may still answer.
    await groups.ended();
    return !holderOf(port) && (await portAnswers(port, LIST_PROBE_MS)) && isOwnPort(port);
  }

  async function start(folder: string, id: string): Promise<DevServerStart> {
    const known = servers.get(keyOf(folder, id));
    if (known) return known.launching ?? { ok: true, server: { ...known.state } };
    const found = listServers(folder);
    if (!found.ok) return { ok: false, error: found.error };
    const entry = found.servers.find((listed) => listed.id === id);
    if (!entry) return { ok: false, error: "That server is no longer listed. Check .claude/launch.json." };

    const { name } = entry;
    const server: Server = {
      entry,
      state: {
        cwd: folder,
        id,
        name,
        status: "starting",
        port: null,
        url: "",
        error: "",
        log: "",
      },
      startedAt: clock.now(),
    };
    servers.set(keyOf(folder, id), server);
    server.launching = launch(server)
      .catch((error) => `Could not start ${name}: ${messageOf(error)}`)
      .then((error): DevServerStart => {
        server.launching = undefined;
        if (!error) return { ok: true, server: { ...server.state } };
        if (!isOver(server)) forget(server);
        return { ok: false, error };
      });
    return server.launching;
  }

  /** Returns why it could not; empty when it did, or was stopped meanwhile. */
  async function launch(server: Server): Promise<string> {
    const { entry, state } = server;
    await shell.warmLoginPath();
    // The port may still be held by a server that was just stopped, this one or that of another worktree.
    await groups.ended();
    if (entry.port !== null) {
      const claim = (port: number) => claimPort(server, port);
      if (!(await claim(entry.port))) {
        if (!entry.autoPort) return portRefusal(entry.port, holderOf(entry.port, server));
        state.port = await freePortNear(entry.port, claim);
      }
    }
    if (isOver(server)) return "";

    const program = findProgram(shell, entry);
    if (!program.resolved)
      return `Could not find "${entry.command}". Install it, or give its full path in .claude/launch.json.`;
    if (program.error) return `Could not start ${entry.name}: ${program.error}.`;
    // A server that opened a browser of its own would pull the user out of the app.
    const fixed = { BROWSER: "none", ...(state.port !== null && { PORT: String(state.port) }) };
    const child = spawn(program.command, [...program.args, ...entry.args], {
      cwd: entry.cwd,
      env: envIn({ ...shell.runEnv(entry.env), ...fixed, PATH: shell.loginPath() }, entry.cwd),
      // Windows ends what isn't detached with the app.
      detached: shell.os !== "win32",
      windowsHide: true,
    });
    if (child.pid === undefined) throw (await once(child, "error"))[0];
    // Many watchers end with their input, so it stays open, and nothing is ever written to it. On Windows, a program
    // that waits for it would hold up those that it starts.
    if (shell.os === "win32") child.stdin.end();

    server.child = child;
    server.output = readOutput([child.stdout, child.stderr]);
    groups.add(child, { folder: state.cwd, name: entry.name });
    const closed = new Promise((done) => child.once("close", done));
    child.once("exit", async (code, signal) => {
      if (isOver(server)) return;
      const how = signal ? `signal ${signal}` : `exit code ${code ?? "?"}`;
      const wasStarting = state.status === "starting";
      const when = wasStarting ? " before it was ready" : "";
      server.cancelPoll?.();
      await within(clock, LAST_OUTPUT_MS, closed, null);
      // A server that was ready already had found a port, so it didn't end because one was taken.
      const found = wasStarting && server.output?.takenPort(commandOf(entry));
      if (found && entry.source === "package" && !server.takenPort) return startElsewhere(server, found);
      const port = found && (server.takenPort ?? found);
      const running = wasStarting && !port ? await runningAlready(server.output) : "";
      const why = port ? takenBy(port, holderOf(port, server)) : running;
      finish(server, "error", `The server stopped${when} (${how}). ${why}`.trim());
    });
    cancelFolderWatch ??= clock.every(FOLDER_CHECK_MS, checkFolders);
    onChange({ ...state });
    void awaitAnswer(server, clock.now());
    return "";
  }

  /**
   * Starts a package's script again with another port, because the one that it wanted is taken. Most scripts
   * use the port that they are given. One that doesn't will end once more, and is then given up.
   */
  async function startElsewhere(server: Server, takenPort: number): Promise<void> {
    if (isOver(server)) return;
    // The first try may have named an address at the port that it didn't get.
    Object.assign(server, { takenPort, output: undefined, mayHavePage: undefined });
    server.state.url = "";
    groups.stop(server.child!);
    try {
      server.state.port = await freePortNear(takenPort, (port) => claimPort(server, port));
      const error = await launch(server);
      if (error) finish(server, "error", error);
    } catch (error) {
      finish(server, "error", `Could not start ${server.entry.name}: ${messageOf(error)}`);
    }
  }

  /** A server that is still starting listens nowhere yet, but its port is taken all the same. */
  async function claimPort(server: Server, port: number): Promise<boolean> {
    if (holderOf(port, server)) return false;
    server.state.port = port;
    return isPortFree(port);
  }

  async function awaitAnswer(server: Server, since: number): Promise<void> {
    const { entry, state } = server;
    const waited = clock.now() - since;
    // A server that finds its port taken by another user's may go on with another port, and say so.
    if (entry.port === null || !(await isOwnPort(state.port!))) {
      const named = waited > WHOLE_ADDRESS_MS && server.output?.port();
      if (named) server.mayHavePage ??= mayHavePage(named);
      const willDo = waited > NO_PAGE_MS || (await server.mayHavePage);
      const said = server.output?.address() ?? (named && willDo ? { port: named, url: urlAt(named) } : null);
      // Some servers print a fixed line with the port that was taken, whichever one they were given.
      if (said?.port !== server.takenPort) Object.assign(state, said);
    }
    const { port } = state;
    // Some servers name their address before they find its port taken.
    const isFree = port !== null && !holderOf(port, server);
    const answers = isFree && (await portAnswers(port)) && (await isOwnPort(port));
    if (isOver(server) || hasAnswered(server)) return;
    if (answers) {
      Object.assign(state, { status: "running", url: state.url || urlAt(port), error: "" });
      return onChange({ ...state });
    }
    // A server that doesn't answer isn't ended: many print nothing, and the user may have its page open.
    if (state.status === "starting" && waited > READY_TIMEOUT_MS) {
      Object.assign(state, { status: "running", error: timeoutMessage(state.port) });
      onChange({ ...state, log: server.output?.tail() ?? "" });
    }
    server.cancelPoll = clock.after(READY_POLL_MS, () => awaitAnswer(server, since));
  }

  function checkFolders(): void {
    for (const server of [...servers.values()]) {
      if (!existsSync(server.state.cwd))
        finish(server, "stopped", "Its folder was removed, so the server was stopped.");
    }
  }

  /** Ends a server, unless it has ended already. */
  function finish(server: Server, status: "error" | "stopped", error: string): void {
    if (isOver(server)) return;
    Object.assign(server.state, { status, error, log: (status === "error" && server.output?.tail()) || "" });
    server.cancelPoll?.();
    forget(server);
    if (server.child) groups.stop(server.child);
    onChange({ ...server.state });
  }

  function forget({ state }: Server): void {
    servers.delete(keyOf(state.cwd, state.id));
    if (servers.size > 0) return;
    cancelFolderWatch?.();
    cancelFolderWatch = undefined;
  }

  return {
    list,
    start,
    cleanupLeftovers: groups.cleanupLeftovers,
    running: () =>
      [...servers].map(([key, server]): RunningServer => {
        const { entry, state, startedAt, output } = server;
        return {
          id: key,
          command: [entry.command, ...entry.args].join(" "),
          cwd: state.cwd,
          url: state.url,
          isStarting: state.status === "starting",
          startedAt,
          log: () => output?.tail() ?? "",
          stop: () => finish(server, "stopped", ""),
        };
      }),
    runsIn: (folder: string) => serversIn(folder).length > 0,
    /** The folder whose server has the page of that address. */
    folderOf: (url: string) =>
      isLocalServer(url) ? holderOf(Number(new URL(url).port))?.state.cwd : undefined,

    stop(folder: string, id: string): void {
      const server = servers.get(keyOf(folder, id));
      if (server) finish(server, "stopped", "");
    },
    stopAll(): void {
      for (const server of [...servers.values()]) finish(server, "stopped", "");
    },
    stopWhere,
    /** Stops the servers in a folder. For the root of the disk it stops none. */
    stopIn: (folder: string) =>
      resolve(folder) === parse(folder).root ? 0 : stopWhere((cwd) => isInside(cwd, folder)),
  };
}

/** What a server is started with, variables included, since it may take its port from one. */
function commandOf({ env, command, args, line }: DevServerEntry): string {
  const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
  return [...variables, line || [command, ...args].join(" ")].join(" ");
}

/** On Windows a package manager is a wrapper, which only a shell could run, so the program inside it is started. */
function findProgram(shell: AgentShell, { command, cwd }: DevServerEntry) {
  const name = command.includes("/") ? resolve(cwd, command) : command;
  if (shell.os === "win32") return shell.launcherFor(name);
  const resolved = shell.resolveExecutable(name);
  return { command: resolved, args: [], resolved, error: undefined };
}

function urlAt(port: number): string {
  return `http://localhost:${port}/`;
}

function portRefusal(port: number, holder: Server | undefined): string {
  const who = holder ? ` by ${nameOf(holder)}` : ", maybe by this app running from another folder";
  return `Port ${port} is already in use${who}. Stop that server, or add "autoPort": true to .claude/launch.json.`;
}

function takenBy(port: number, holder: Server | undefined): string {
  return holder
    ? `Port ${port} is already in use by ${nameOf(holder)}. Stop that server, then try again.`
    : `Port ${port} is already in use. Stop the program that has it, then try again.`;
}

/**
 * Many servers run only once in a folder, and an agent may have started the first. The second one ends, and names the
 * address of that. Others name an API's.
 */
async function runningAlready(output: ServerOutput | undefined): Promise<string> {
  const isSecond = /\banother .{0,30}(?:server|process)\b/i.test(output?.tail() ?? "");
  const other = isSecond && output?.address();
  const answers = other && (await portAnswers(other.port));
  return answers ? `Another one is running already. Enter its address above: ${other.url}` : "";
}

/** The server's name with its folder, to tell it from those of other folders. */
function nameOf({ state }: Server): string {
  return `${state.name} in “${basename(state.cwd)}”`;
}

function timeoutMessage(port: number | null): string {
  const waited = `after ${READY_TIMEOUT_MS / 1000} seconds`;
  return port === null
    ? `The server did not print a local address ${waited}. Enter its address above.`
    : `Nothing answered on port ${port} ${waited}.`;
}
