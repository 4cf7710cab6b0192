/** One process that speaks the Agent Client Protocol, and the one session that it holds. */

import { acpReply } from "../../../common/rules/approvals/approval-acp.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { type Clock, within } from "../../base/clock.ts";
import type { Launch } from "../../clis/launch/index.ts";
import { START_TIMEOUT_MS } from "../engine-constants.ts";
import type { CliProcess } from "../processes/cli-process.ts";
import { CLIENT_INFO, deadline, jsonRpcDialect, notification } from "../processes/json-rpc.ts";
import { KeptProcess } from "../processes/kept-process.ts";
import type { Answer } from "../processes/line-protocol.ts";
import { sessionUpdateIn } from "./acp-records.ts";
import { CANCELLED, isCursorRequest } from "./cursor-requests.ts";

export const PERMISSION_REQUEST = "session/request_permission";
/** How long to wait for the CLI's list of commands. A CLI without any may never send one. */
const ANNOUNCED_MS = 2000;

/** What is fixed for the life of a process. */
export interface AcpAccess {
  planning: boolean;
  full: boolean;
  /** Empty where nobody is asked: at full access, in a read-only run and in the app's own passes. */
  level: "ask" | "auto" | "";
  rules: string;
}

/** How one CLI's session is opened. */
export interface AcpOpening {
  /** What it is called in sentences about it. */
  name: string;
  capabilities?: Fields;
  /** The request that opens a saved session. */
  reopen: "session/resume" | "session/load";
  /**
   * What the session is opened with: its approval level and the standing prompt. Other CLIs get that prompt
   * in a message.
   */
  sessionMeta?(access: AcpAccess): Fields;
  /** The request for its models' default parameters. */
  modelList?: string;
}

/** The CLI turned a step of the opening or a setting down, or did not answer. The message is for the user. */
export class AcpRefusal extends Error {}

export class AcpServer extends KeptProcess {
  readonly cli: AcpOpening;
  /** What the process was started for. */
  readonly access: AcpAccess;
  readonly launch: Launch;
  /** As last set, or as the CLI reported them. */
  effort = "";
  mode = "";
  /** The pickers of the session, and its modes, as the CLI last listed them. */
  configOptions: Fields[] = [];
  modes: Fields[] = [];
  /** Cursor's models with their default parameters, and the whole id that was last made of them. */
  modelConfigs: Fields[] = [];
  selectedModel = "";
  /** A session that was resumed may ignore the rules that it was opened with, until a message has said them. */
  owesRules = false;
  /** A request went unanswered. The CLI may still act on it, so what the session is set to is no longer known. */
  inDoubt = false;
  /** What a message may begin with after a slash, as the CLI last announced it. */
  #commands: unknown[] = [];
  readonly #announced = Promise.withResolvers<void>();
  readonly #clock: Clock;

  constructor(
    process: CliProcess,
    clock: Clock,
    { cli, access, launch }: Pick<AcpServer, "cli" | "access" | "launch">,
  ) {
    const dialect = jsonRpcDialect(cli.name);
    const refusal = (request: Fields) => {
      const reply = this.unaskedReply(request);
      return reply ? dialect.response(request, reply) : dialect.refusal(request);
    };
    super(process, { ...dialect, refusal }, clock);
    this.cli = cli;
    this.access = access;
    this.launch = launch;
    this.#clock = clock;
  }

  override deliver(record: Fields): void {
    const update = sessionUpdateIn(record);
    if (update.sessionUpdate === "available_commands_update") {
      this.#commands = recordsOf(update.availableCommands).map(({ name }) => name);
      this.#announced.resolve();
    }
    super.deliver(record);
  }

  /** The CLI announces its commands a moment after it has opened a session. */
  async hearCommandsFor(text: string): Promise<void> {
    if (text.trimStart().startsWith("/"))
      await within(this.#clock, ANNOUNCED_MS, this.#announced.promise, undefined);
  }

  /**
   * Whether the text is a command of the CLI's. Any other text with a slash in front, such as a path, would
   * be lost as an unknown command. With `mayRunOwn`, all that the CLI has announced count, among them the
   * user's own.
   */
  isCommand(text: string, mayRunOwn: boolean): boolean {
    const [first = "", ...others] = text.trim().split(/\s+/);
    if (first.startsWith("/") && this.#commands.includes(first.slice(1))) return mayRunOwn;
    // OpenCode knows this one without announcing it.
    return first === "/compact" && others.length === 0;
  }

  /** The answer to a request that no user sees. Undefined for one that the app does not serve. */
  unaskedReply(request: Fields): object | undefined {
    if (request.method === PERMISSION_REQUEST)
      return acpReply(fieldsOf(request.params), this.access.full ? "allow" : "deny");
    return isCursorRequest(request) ? CANCELLED : undefined;
  }

  /** It never sends "authenticate": a signed-out Cursor would answer that by opening a browser. */
  async open(cwd: string, savedId: string): Promise<void> {
    const { cli } = this;
    const left = deadline(() => this.#clock.steady(), START_TIMEOUT_MS);
    const offers = { fs: { readTextFile: false, writeTextFile: false }, terminal: false };
    const clientCapabilities = { ...offers, _meta: cli.capabilities };
    await this.#call(
      "initialize",
      { protocolVersion: 1, clientCapabilities, clientInfo: CLIENT_INFO },
      left(),
    );

    const place = { cwd, mcpServers: [], _meta: cli.sessionMeta?.(this.access) };
    const session = savedId
      ? await this.#call(cli.reopen, { sessionId: savedId, ...place }, left())
      : await this.#call("session/new", place, left());
    const sessionId = textOf(session.sessionId) || savedId;
    if (!sessionId) throw new AcpRefusal(`${cli.name} opened no session.`);
    this.model = textOf(fieldsOf(session.models).currentModelId);
    this.#remember(session);
    if (cli.modelList) this.modelConfigs = recordsOf((await this.#call(cli.modelList, {}, left())).models);
    this.sessionId = sessionId;
    this.owesRules = savedId !== "" && this.access.rules !== "";
  }

  /** The picker with this id or category. */
  picker(kind: string): Fields | undefined {
    return this.configOptions.find(({ id, category }) => id === kind || category === kind);
  }

  setOption(configId: unknown, value: unknown): Promise<void> {
    return this.set("session/set_config_option", { configId, value });
  }

  async set(method: string, params: Fields): Promise<void> {
    this.#remember(await this.#call(method, { sessionId: this.sessionId, ...params }, START_TIMEOUT_MS));
  }

  /** The answer comes when the turn is over. */
  prompt(blocks: readonly Fields[]): Promise<Answer> {
    return this.request(
      { method: "session/prompt", params: { sessionId: this.sessionId, prompt: blocks } },
      0,
    );
  }

  /** False when it could not be written. */
  cancel(): boolean {
    return this.send(notification("session/cancel", { sessionId: this.sessionId }));
  }

  async #call(method: string, params: Fields, limitMs: number): Promise<Fields> {
    const answer = await this.request({ method, params }, limitMs);
    if (answer.ok) return answer.result;
    this.inDoubt ||= answer.late === true;
    throw new AcpRefusal(answer.error);
  }

  #remember({ configOptions, modes }: Fields): void {
    if (modes) this.modes = recordsOf(fieldsOf(modes).availableModes ?? modes);
    if (!Array.isArray(configOptions)) return;
    this.configOptions = recordsOf(configOptions);
    this.model = textOf(this.picker("model")?.currentValue) || this.model;
    this.mode = textOf(this.picker("mode")?.currentValue) || this.mode;
  }
}
