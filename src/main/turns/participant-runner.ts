/** The only code that calls a participant, so that no fault of one reaches the turn or another participant. */
import type { ReportError } from "../base/reporting.ts";
import type { ChatAgent } from "./launch/chat-agent.ts";
import type { TurnHooks, TurnParticipant } from "./participant.ts";
import type { Turn } from "./turn.ts";

type Hook<Hooks, Name extends keyof Hooks> = Extract<Hooks[Name], (...args: never[]) => unknown>;
type Arguments<Hooks, Name extends keyof Hooks> = Parameters<Hook<Hooks, Name>>;
type Answer<Hooks, Name extends keyof Hooks> = NonNullable<Awaited<ReturnType<Hook<Hooks, Name>>>>;

type Report = (error: unknown) => void;

interface Member<Hooks> {
  name: string;
  hooks: Hooks;
}

/** Calls one hook on every member that has it. Answers are in the members' order, without the empty ones. */
class HookRunner<Hooks> {
  protected members: Member<Hooks>[] = [];
  protected readonly reportError: ReportError;

  constructor(reportError: ReportError) {
    this.reportError = reportError;
  }

  /** For hooks that answer at once. */
  call<Name extends keyof Hooks>(hook: Name, ...args: Arguments<Hooks, Name>): Answer<Hooks, Name>[] {
    return given(this.members.map((member) => this.guarded(member, hook, args)));
  }

  /** Starts them all, and waits for all. */
  async together<Name extends keyof Hooks>(
    hook: Name,
    ...args: Arguments<Hooks, Name>
  ): Promise<Answer<Hooks, Name>[]> {
    return given(await Promise.all(this.call(hook, ...args)));
  }

  /** Yields after each member, and calls the next only when the caller goes on. */
  async *oneByOne<Name extends keyof Hooks>(
    hook: Name,
    ...args: Arguments<Hooks, Name>
  ): AsyncGenerator<Answer<Hooks, Name> | undefined> {
    for (const member of this.members) if (member.hooks[hook]) yield this.guarded(member, hook, args);
  }

  protected guarded<Name extends keyof Hooks>(
    { name, hooks }: Member<Hooks>,
    hook: Name,
    args: Arguments<Hooks, Name>,
  ): Answer<Hooks, Name> | undefined {
    const method = hooks[hook];
    if (typeof method !== "function") return undefined;
    return guard(() => method.apply(hooks, args), this.reporter(name, String(hook)));
  }

  protected reporter(name: string, hook: string): Report {
    return (error) => this.reportError(`turn-participant ${name}.${hook}`, error);
  }
}

/** The app's list of participants, and their hooks about a chat as a whole. */
export class Participants extends HookRunner<TurnParticipant> {
  set(list: readonly TurnParticipant[]): void {
    this.members = list.map((hooks) => ({ name: hooks.name, hooks }));
  }

  /** The hooks of each participant that takes part in this turn. */
  begin(turn: Turn): Member<TurnHooks>[] {
    return this.members.flatMap((member) => {
      const hooks = this.guarded(member, "begin", [turn]);
      return hooks ? { name: member.name, hooks } : [];
    });
  }
}

/** The hooks of one turn, and what has to be undone when it is over. */
export class TurnRunner extends HookRunner<TurnHooks> {
  /** Null once the turn is over. */
  #disposals: (() => unknown)[] | null = [];

  /** When a turn begins again, what its first participants held is let go before the next ask for it. */
  begin(participants: Participants, turn: Turn): void {
    this.dispose();
    this.#disposals = [];
    this.members = participants.begin(turn);
  }

  /** What each participant has told the agent's thread, by the participant's name. */
  told(): Record<string, string[]> {
    const lists = this.members.map((member) => [member.name, this.guarded(member, "told", [])] as const);
    return Object.fromEntries(lists.flatMap(([name, list]) => (list ? [[name, [...list]]] : [])));
  }

  wrap(agent: ChatAgent): ChatAgent {
    return this.members.reduce((inner, member) => {
      const wrapper = this.guarded(member, "wrap", [inner]);
      return wrapper ? guardedWrapper(wrapper, inner, this.reporter(member.name, "wrap")) : inner;
    }, agent);
  }

  onDispose(disposal: () => unknown): void {
    if (this.#disposals) this.#disposals.push(disposal);
    else guard(disposal, (error) => this.reportError("turn-dispose", error));
  }

  dispose(): void {
    const disposals = this.#disposals ?? [];
    this.#disposals = null;
    for (const disposal of disposals) this.onDispose(disposal);
  }

  /**
   * Drops the hooks when nothing more follows the turn. A helper may write rows for hours yet, and the hooks
   * would keep the whole chat in memory.
   */
  release(): void {
    this.members = [];
  }
}

/** A wrapper that fails must not leave the agent inside it at work, where Stop can no longer reach it. */
function guardedWrapper(wrapper: ChatAgent, inner: ChatAgent, report: Report): ChatAgent {
  return {
    on: (name, listener) => wrapper.on(name, listener),
    async send(...message) {
      try {
        return await wrapper.send(...message);
      } catch (error) {
        report(error);
        inner.stop();
        throw error;
      }
    },
    stop: (...how) => guard(() => wrapper.stop(...how), report) ?? inner.stop(...how),
    join: async (message) =>
      (await guard(() => wrapper.join(message), report)) ?? { ok: false, reason: "closed" },
    unjoin: async (id) => (await guard(() => wrapper.unjoin(id), report)) ?? { ok: false, reason: "read" },
    answerApproval: (...answer) =>
      guard(() => wrapper.answerApproval(...answer), report) ?? inner.answerApproval(...answer),
  };
}

function guard<Value>(call: () => Value, report: Report): Value | undefined {
  try {
    const answer = call();
    return answer instanceof Promise ? (answer.catch((error) => void report(error)) as Value) : answer;
  } catch (error) {
    report(error);
    return undefined;
  }
}

function given<Value>(answers: Value[]): NonNullable<Value>[] {
  return answers.filter((answer) => answer !== undefined && answer !== null);
}
