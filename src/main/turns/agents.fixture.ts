/** The whole domain as the dashboard meets it, in one folder, with an engine whose agents do what a test says. */
import { EventEmitter } from "node:events";
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { zpAgent } from "../../common/contract/agents.ts";
import type { PageObject, Push } from "../../common/contract/operations.ts";
import type { ChatAddress, ChatRecord, NewChat } from "../../common/contract/records/chat.ts";
import type { ChatEvent } from "../../common/contract/records/chat-event.ts";
import type { LoginMove } from "../../common/contract/records/clis.ts";
import type { SwitchName } from "../../common/contract/switches.ts";
import type { OpenOptions, Page, SaveOptions } from "../../platform/desktop.ts";
import { type Clock, systemClock } from "../base/clock.ts";
import { hostIn } from "../base/host.fixture.ts";
import type { Host } from "../base/host.ts";
import { senderFrom } from "../base/page-calls.fixture.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import type { Environment } from "../base/system.ts";
import { createChatWriter } from "../chats/disk/chat-writer.ts";
import { type ChatWriter, chatPath, createChats } from "../chats/index.ts";
import { createClis } from "../clis/index.ts";
import {
  type AgentEvent,
  type AgentOptions,
  createEngine,
  type Engine,
  type JoinRequest,
  type SendOptions,
  type TurnResult,
  turnFailure,
} from "../engine/index.ts";
import { createProjects } from "../projects/index.ts";
import { type ChatAgent, type ChatEngine, createTurns, type TurnParticipant, type Turns } from "./index.ts";

export const OPUS = "claude:claude-opus-5[1m]";
export const HAIKU = "claude:claude-haiku-4-5";
export const CODEX = "codex:gpt-5.5";

/** Answering nothing ends the turn well. */
type ScriptedEnd = TurnResult | { ok: boolean; outcome?: undefined; error?: string } | undefined;

export type Script = (agent: ScriptedAgent) => Promise<ScriptedEnd> | ScriptedEnd;

export class ScriptedAgent extends EventEmitter implements ChatAgent {
  readonly options: AgentOptions;
  readonly joined: JoinRequest[] = [];
  readonly #script: () => Script;
  readonly #stop = Promise.withResolvers<TurnResult>();
  /** Empty for an agent that was only started ahead. */
  prompt = "";
  sendOptions: SendOptions = {};

  constructor(options: AgentOptions, script: () => Script) {
    super();
    this.options = options;
    this.#script = script;
  }

  tell(...events: AgentEvent[]): undefined {
    for (const event of events) this.emit("event", event);
  }

  async send(words: string, options: SendOptions = {}): Promise<TurnResult> {
    this.sendOptions = options;
    this.prompt = (options.preface ?? "") + words;
    const objection = await options.objection?.();
    if (objection) return turnFailure(objection);
    const end = await Promise.race([this.#script()(this), this.#stop.promise]);
    if (end?.outcome) return end;
    return !end || end.ok ? { ok: true, outcome: "answered" } : turnFailure(end.error ?? "");
  }

  stop(): boolean {
    this.#stop.resolve({ ok: false, outcome: "stopped" });
    return true;
  }

  async join(request: JoinRequest) {
    this.joined.push(request);
    return { ok: true } as const;
  }

  unjoin = async () => ({ ok: true }) as const;
  answerApproval = () => false;
  prewarm = async () => ({ ok: true, started: true }) as const;
}

export class ScriptedEngine implements ChatEngine {
  readonly agents: ScriptedAgent[] = [];
  /** The ids whose kept processes were let go. */
  readonly released: string[] = [];
  /** For the next runs, in order. After them `usual` plays. */
  readonly next: Script[] = [];
  usual: Script = (agent) =>
    agent.tell(
      { kind: "session", sessionId: agent.options.sessionId || `thread-${this.agents.length}` },
      { kind: "text", text: "Done." },
    );

  createAgent(options: AgentOptions): ScriptedAgent {
    const agent = new ScriptedAgent(options, () => this.next.shift() ?? this.usual);
    this.agents.push(agent);
    return agent;
  }

  /** The chats whose CLI has begun a turn by itself. */
  readonly adoptable = new Set<string>();
  hasAdoptable = (_cli: string, _sessionId: string, chatId: string) => this.adoptable.has(chatId);
  accessToAdopt: ChatEngine["accessToAdopt"] = (_cli, _sessionId, chatId) =>
    this.adoptable.has(chatId)
      ? this.agents.findLast(({ options }) => options.keptFor === chatId)?.options
      : undefined;
  dropAdoptable = (_cli: string, _sessionId: string, chatId: string) => void this.adoptable.delete(chatId);

  /** The chats whose process works on in the background, with other rights than the next turn has. */
  readonly heldOtherwise = new Set<string>();
  isHeldOtherwise: ChatEngine["isHeldOtherwise"] = (_cli, { chatId }) => this.heldOtherwise.has(chatId);

  forgetAllowed(): void {}

  stopSessions(ids: readonly string[]): number {
    this.released.push(...ids);
    return 0;
  }

  get last(): ScriptedAgent {
    return this.agents.at(-1)!;
  }
}

export const untilStopped: Script = () => new Promise(() => {});

export interface Surroundings {
  /** With these variables the real engine runs, and the CLIs on their PATH. */
  env?: Environment;
  clock?: Clock;
  writer?: ChatWriter;
  /** They take part after the domain's own. */
  participants?: TurnParticipant[];
  onEvent?(event: ChatEvent): void;
}

/**
 * The writer threads of apps that were closed. To start one costs more than most tests, so the next app takes it over.
 * Apps that are open at the same time have one each, as two copies on one computer do.
 */
const freeWriters: ChatWriter[] = [];

/** Opening the same folder again is a restart. */
export function openAgents(
  folder: string,
  { env, clock = systemClock, writer, participants = [], onEvent }: Surroundings = {},
) {
  const repoPath = join(folder, "project");
  const ownWriter = writer ? undefined : (freeWriters.pop() ?? createChatWriter());
  let isClosed = false;
  const engine = new ScriptedEngine();
  const registry = createPageRegistry();
  const events: ChatEvent[] = [];
  const moves: LoginMove[] = [];
  /** The projects whose index was made again. */
  const rebuilt: unknown[] = [];
  /** What went to every page that may hear it. */
  const pushed: { channel: string; payload: unknown }[] = [];
  const log: string[] = [];
  const faults: unknown[] = [];
  /** The switches that a test sets. All others are as the settings have them. */
  const switches: Partial<Record<SwitchName, boolean>> = {};
  const dialog = { chosen: [] as string[], asked: [] as (OpenOptions | SaveOptions)[] };
  mkdirSync(repoPath, { recursive: true });

  async function choose(_: unknown, question: OpenOptions | SaveOptions): Promise<string[]> {
    dialog.asked.push(question);
    return dialog.chosen;
  }

  function hear(channel: string, payload: unknown): void {
    const { members } = zpAgent;
    if (channel === members.onLoginChanged.channel) moves.push(payload as LoginMove);
    else if (channel === members.onChatListRebuilt.channel) rebuilt.push(payload);
    else if (channel === members.onChatEvent.channel)
      (onEvent ?? ((event) => events.push(event)))(payload as ChatEvent);
    else pushed.push({ channel, payload });
  }

  const plainHost = hostIn(folder, {
    ...(env && { env, home: env.HOME ?? folder }),
    clock,
    log: (line) => log.push(line),
    errors: { reportError: (_, error) => faults.push(error), capture() {}, breadcrumb() {} },
    desktop: {
      app: { execPath: process.execPath, resourcesPath: join(folder, "resources") },
      dialog: { open: choose, save: async (window, question) => (await choose(window, question))[0] ?? null },
      shell: { reveal: async () => {} },
    },
  });
  const host: Host = {
    ...plainHost,
    settings: {
      ...plainHost.settings,
      isOn: (name) => switches[name as SwitchName] ?? plainHost.settings.isOn(name),
    },
    pages: { ...plainHost.pages, push: ({ channel }, payload) => hear(channel, payload) },
    mainWindow: { ...plainHost.mainWindow, dashboard: () => ({ send: hear }) as Page },
  };
  const clis = createClis(host, { isAnyTurnRunning: () => turns.isAnyRunning() });
  const { shell } = clis;
  const projects = createProjects(host, { shell, flushProject: (path) => chats.flushProject(path) });
  const chats = createChats(host, {
    clis,
    projects,
    writer: writer ?? ownWriter,
    isAnswering: (chatId) => turns.isAnswering(chatId),
    summaryOf: (address, chat) => turns.summaryOf(address, chat),
  });
  const realEngine = createEngine(host, { clis });
  const usedEngine = env ? realEngine : playedBy(engine, realEngine);
  const turns: Turns = createTurns(host, { clis, chats, engine: usedEngine, projects });
  /** As the app hands them to other domains. */
  const rooms = { clis, projects, chats, engine: usedEngine, turns };
  turns.setParticipants([...Object.values(turns.participants), ...participants]);
  for (const room of Object.values(rooms)) room.operations?.(registry);

  const calls = Object.entries(zpAgent.members).map(([name, member]) => [
    name,
    (...args: unknown[]) =>
      member.kind === "request" &&
      registry.receiver.request(senderFrom("dashboard"), member.name, Reflect.apply(member.send, null, args)),
  ]);
  const zp: PageObject<typeof zpAgent.members> = Object.fromEntries(calls);

  return {
    /** All that one push operation has carried so far. */
    heard: <Payload>({ channel }: Push<Payload, [Payload], false>) =>
      pushed.flatMap((push) => (push.channel === channel ? [push.payload as Payload] : [])),
    rooms,
    ...rooms,
    /** In the place of the agent CLIs, unless the test runs those. */
    engine,
    host,
    shell,
    zp,
    repoPath,
    events,
    moves,
    rebuilt,
    log,
    faults,
    switches,
    dialog,
    registry,

    async newChat(fields: Partial<NewChat> = {}): Promise<ChatAddress> {
      const asked = { repoPath, agentName: "Helper", coderChoiceId: OPUS, ...fields };
      return { repoPath: asked.repoPath, chatId: given(await zp.chatCreate(asked)).chat.id };
    },
    open: async (address: ChatAddress) => given(await zp.chatOpen(address)).chat,
    list: async (project = repoPath) => given(await zp.chatList({ repoPath: project })).chats,

    /** Quits as the app does. */
    async close(): Promise<void> {
      for (const phase of ["stopWork", "release", "save", "exit"] as const)
        await Promise.all(
          Object.values(rooms)
            .reverse()
            .flatMap((room) => Object.values(room.quitSteps?.[phase] ?? {}).map((step) => step())),
        );
      if (ownWriter && !isClosed) freeWriters.push(ownWriter);
      isClosed = true;
    },
  };
}

/** The engine that a test's agents stand in for. Everything else of it is real. */
function playedBy(played: ScriptedEngine, real: Engine): Engine {
  return {
    ...real,
    createAgent: (options) => played.createAgent(options) as unknown as ReturnType<Engine["createAgent"]>,
    stopSessions: (ids) => played.stopSessions(ids),
    hasAdoptable: played.hasAdoptable,
    accessToAdopt: played.accessToAdopt,
    dropAdoptable: played.dropAdoptable,
    isHeldOtherwise: played.isHeldOtherwise,
  };
}

export type OpenAgents = ReturnType<typeof openAgents>;

export function onDisk(address: ChatAddress): ChatRecord {
  return JSON.parse(readFileSync(chatPath(address), "utf8"));
}

/** "text: Done." for each message. */
export function rowsOf({ messages }: Pick<ChatRecord, "messages">): string[] {
  return messages.map(({ role, kind, text }) => `${role === "user" ? role : kind}${text && `: ${text}`}`);
}

/** The facts of an answer that was expected to be ok. */
export function given<Reply extends { ok: boolean }>(reply: Reply): Extract<Reply, { ok: true }> {
  if (!reply.ok) throw new Error(`Refused: ${JSON.stringify(reply)}`);
  return reply as Extract<Reply, { ok: true }>;
}

/** For one test, and closed before its folder goes. */
export function agentsFor(t: TestContext, surroundings?: Surroundings): OpenAgents & { folder: string } {
  t.after(() => opened.close());
  const folder = scratchFolder(t);
  const opened = openAgents(folder, surroundings);
  return { ...opened, folder };
}
