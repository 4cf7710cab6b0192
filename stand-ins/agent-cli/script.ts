/**
 * What a test tells an agent CLI's stand-in to do, in words that hold for every CLI:
 *
 *   stage.play({ claude: { turns: [[{ run: "npm test" }, { until: "seen" }, { say: "All green." }]] } });
 *   stage.release("seen");
 *
 * The script is read anew for every message, so it also reaches a process that was kept.
 */
import { setTimeout } from "node:timers/promises";
import { claim, isReleased, scenarioPart } from "../frame.ts";

export interface AgentScript {
  /**
   * One turn for each message, in order, whichever process or chat gets it. After the last, a message is only
   * repeated back.
   */
  turns?: Action[][];
  /** The reply to every message that holds the key. These come first, and use up no turn. */
  replies?: Record<string, Action[]>;
  /**
   * One reply for each change that the CLI is to review, in order. After the last, it says that it can't
   * judge.
   */
  reviews?: Action[][];
  /** The reply to every one of the app's other passes whose prompt holds the key. */
  passes?: Record<string, Action[]>;
  /**
   * The reply to all the remaining passes, such as the naming of a chat. Without it they get a fitting
   * answer. No pass uses up a turn.
   */
  lean?: Action[];
  /** How long a process takes before it reads anything. */
  startDelayMs?: number;
  refuseModelSwitch?: boolean;
  /** agy only: what each dictation says, in order. Without sound there are no words. */
  dictations?: string[];
  /** agy only: it takes the microphone's sound from its start on, and not only during a dictation. */
  connectsEarly?: boolean;
  /** The CLI has no login. It says so when it is asked, and at every message. */
  signedOut?: boolean;
  /** The CLI's report on the allowances, in its own words. */
  usageReport?: string;
  /**
   * The CLI acts as if root had started it. Who really did is never looked at, because tests often run as
   * root.
   */
  asRoot?: boolean;
  /** The CLI is an older version, which lacks these flags. */
  lacksFlags?: string[];
  /** An older Claude only: a company's settings have switched off all hooks, the app's too. */
  hooksAreOff?: boolean;
}

/** Why a model service turns a request away. */
export type Refusal = "overloaded" | "too-many-requests" | "bad-key" | "usage-limit";

export type Action =
  /** A text is streamed word by word, a list piece by piece. */
  | { say: string | string[]; paceMs?: number }
  | { think: string | string[]; paceMs?: number }
  /** Says the standing prompt that its model would have been given. */
  | { sayStandingPrompt: true }
  /** Really runs the line in a shell, and says what it printed. */
  | { shell: string }
  | ToolAction
  | HelperAction
  /** Waits for `stage.release` of that name. */
  | { until: string }
  | { pause: number }
  /** Waits for Stop. When "deaf", neither an interrupt, the terminate signal nor the end of its input ends it. */
  | { hang: true | "deaf" }
  /** The model is busy, and is asked again. */
  | { retry: true }
  /** The backup model takes over for the rest of the turn. */
  | { fallBack: true }
  /** These end the turn: with an error in the given words, and with all that the CLI says about such a refusal. */
  | { fail: string }
  | { refuse: Refusal }
  /** The process exits. With `leavePipesOpen`, a child process keeps its pipes open for some seconds more. */
  | { exit: number; stderr?: string; leavePipesOpen?: boolean }
  /** A record, or any text, exactly as given: a text gets no line feed. */
  | { print: object | string };

/**
 * A command is not really run; files are really written. At the level "ask" each of these asks for approval first,
 * except a plain `tool`. With `ask` it does at every level.
 */
export type ToolAction = (
  | { run: string; description?: string }
  | { write: string; content: string }
  | { edit: string; old: string; new: string }
  | { tool: string; input: object }
) & {
  output?: string;
  ask?: boolean;
  /** It takes long: its result waits for `stage.release` of that name. */
  runsUntil?: string;
  /** Takes the place of the rest of the turn. */
  ifDenied?: Action[];
};

/** A subagent. One in the background lets the turn go on, and is reported on in a turn of its own. */
export interface HelperAction {
  helper: string;
  steps?: Action[];
  answer?: string;
  background?: boolean;
  status?: "completed" | "failed" | "stopped";
}

const GATE_POLL_MS = 10;

/** Undefined when nobody has scripted this program. */
export function readScript(): AgentScript | undefined {
  const part = scenarioPart();
  return Array.isArray(part) ? undefined : (part as AgentScript | undefined);
}

export function replyTo(message: string, { replies = {} }: AgentScript): Action[] | undefined {
  return Object.entries(replies).find(([key]) => message.includes(key))?.[1];
}

export function nextTurn({ turns = [] }: AgentScript): Action[] | undefined {
  return turns.find((_, number) => claim(`turn-${number}`));
}

export function nextReview({ reviews = [] }: AgentScript): Action[] | undefined {
  return reviews.find((_, number) => claim(`review-${number}`));
}

export async function released(gate: string, signal: AbortSignal): Promise<void> {
  while (!isReleased(gate)) await setTimeout(GATE_POLL_MS, undefined, { signal });
}
