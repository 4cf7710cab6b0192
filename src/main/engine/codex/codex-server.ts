import type { TokenUsage } from "../../../common/contract/records/usage.ts";
import { type Fields, fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { START_TIMEOUT_MS } from "../engine-constants.ts";
import { CLIENT_INFO, deadline, notification } from "../processes/json-rpc.ts";
import { KeptProcess } from "../processes/kept-process.ts";
import type { Answer } from "../processes/line-protocol.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

export const TOKEN_USAGE = "thread/tokenUsage/updated";

/** What Codex says of a thread that another process has open. */
const OPEN_ELSEWHERE = /already has an active writer/;

/** One `codex app-server` with one thread. */
export class CodexServer extends KeptProcess {
  /** False when no thread could be opened. A turn that takes the process while it still opens waits for this. */
  opened = Promise.resolve(false);
  /** What each thread has used since it began, by the last notice before the one that is being delivered. */
  readonly #totals = new Map<unknown, Required<TokenUsage>>();
  /** The helpers' requests that no turn has counted yet. Helpers work between two turns too. */
  readonly helperRequests: Required<TokenUsage>[] = [];
  /** A helper has worked here. An interrupt or a cleaning of the main thread doesn't end what it runs. */
  hadHelpers = false;
  /** The other threads in which a turn runs, or is about to. */
  readonly helpersAtWork = new Set<string>();
  /** Set when another program had the thread open. Opens it after all, or else a copy. */
  #openAgain?: () => Promise<boolean>;

  get threadUsage(): Required<TokenUsage> | undefined {
    return this.#totals.get(this.sessionId);
  }

  /** Without a `sessionId` it opens a new thread. */
  async open({ services, settings, choice }: TurnSetup): Promise<boolean> {
    const { sessionId: threadId } = this;
    const { cwd, codexExitWaitMs } = settings;
    // Codex refuses a thread that another process still has open.
    await services.exiting.free(threadId, codexExitWaitMs);
    if (!this.process.usable) return false;
    services.exiting.add(threadId, this.process.closed);

    const left = deadline(() => services.clock.steady(), START_TIMEOUT_MS);
    // Ending a stopped turn's commands is among the experimental requests.
    const hello = { clientInfo: CLIENT_INFO, capabilities: { experimentalApi: true } };
    if (!(await this.request({ method: "initialize", params: hello }, left())).ok) return false;
    this.send(notification("initialized"));

    const copied = threadId ? "" : settings.copyOf;
    const known = threadId || copied;
    const params = {
      cwd,
      model: choice.model || undefined,
      ...threadAccess(settings),
      ...(known && { threadId: known, excludeTurns: true }),
    };
    const method = threadId ? "thread/resume" : copied ? "thread/fork" : "thread/start";
    const ask = (method: string, limitMs: number) => this.request({ method, params }, limitMs);
    const take = (answer: Answer): boolean => {
      const opened = answer.ok ? textOf(fieldsOf(answer.result.thread).id) : "";
      if (!opened) return false;
      this.sessionId = opened;
      services.exiting.add(opened, this.process.closed);
      return true;
    };
    const answer = await ask(method, left());
    if (!threadId || answer.ok || !OPEN_ELSEWHERE.test(answer.error)) return take(answer);
    this.#openAgain = async () => {
      const again = await ask("thread/resume", START_TIMEOUT_MS);
      return take(again.ok ? again : await ask("thread/fork", START_TIMEOUT_MS));
    };
    return true;
  }

  /**
   * Called before each turn. The user may have gone on with the chat in a terminal, and Codex keeps the thread open there
   * until a while after they have left. As long as it does, the turn goes on in a copy, which has what was said there too.
   */
  async openForTurn(): Promise<boolean> {
    const openAgain = this.#openAgain;
    this.#openAgain = undefined;
    return openAgain ? openAgain() : true;
  }

  /**
   * Notes what the threads use, and the helpers. Both are told also while no turn holds the process: a resumed
   * thread tells its total at once, and helpers run on.
   */
  override deliver(record: Fields): void {
    const { method } = record;
    const { threadId, tokenUsage, item } = fieldsOf(record.params);
    const { total, last } = fieldsOf(tokenUsage);
    const { type, kind, agentThreadId } = fieldsOf(item);
    const isOwn = threadId === this.sessionId;
    // A new helper is announced before its turn begins. The main thread's turn may end between the two.
    const isNamed = method === "item/started" && type === "subAgentActivity" && kind === "started";
    if (isNamed || (!isOwn && method === "turn/started")) {
      this.hadHelpers = true;
      this.helpersAtWork.add(textOf(isNamed ? agentThreadId : threadId));
    } else if (method === "turn/completed") this.helpersAtWork.delete(textOf(threadId));
    super.deliver(record);
    if (method !== TOKEN_USAGE || !total) return;
    if (!isOwn && !this.isRepeated(threadId, total)) this.helperRequests.push(codexTokens(last));
    this.#totals.set(threadId, codexTokens(total));
  }

  /** After an interrupt or a refusal, Codex repeats a thread's last figures with the same total. They don't count again. */
  isRepeated(threadId: unknown, total: unknown): boolean {
    const before = this.#totals.get(threadId);
    const now = codexTokens(total);
    return before?.input === now.input && before.output === now.output;
  }
}

/**
 * A resumed thread would have the access that it last had, and its MCP servers go by that and not by the turn's. So below
 * full access it opens read-only, and each turn names its own limits.
 */
function threadAccess(settings: TurnSetup["settings"]): Fields {
  const { asking, full } = accessOf(settings);
  return {
    approvalPolicy: asking ? "on-request" : "never",
    sandbox: full ? "danger-full-access" : "read-only",
  };
}

export function codexTokens(figures: unknown): Required<TokenUsage> {
  const { inputTokens, outputTokens, cachedInputTokens, cacheWriteInputTokens } = fieldsOf(figures);
  return {
    input: numberOf(inputTokens),
    output: numberOf(outputTokens),
    cacheRead: numberOf(cachedInputTokens),
    cacheWrite: numberOf(cacheWriteInputTokens),
    costUsd: 0,
  };
}
