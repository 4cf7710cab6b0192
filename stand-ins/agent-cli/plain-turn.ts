/** One message, for a stand-in without subagents or a backup model. */
import { actionsFor } from "./answers.ts";
import { Failure, play, type Voice } from "./player.ts";
import { type Action, type Refusal, readScript } from "./script.ts";

/** The usage of every turn. */
export const TURN_TOKENS = { fresh: 100, cached: 2000, output: 50 };

/** How one CLI says that it can't answer. */
export interface Excuses {
  product: string;
  signedOut: string;
  usageLimit: string;
  /** Only for a CLI that has words of its own for these two. */
  refusedKey?: string;
  overloaded?: string;
}

export type PlainVoice = Pick<Voice, "signal" | "fragment" | "block" | "useTool"> & Partial<Voice>;

export type TurnEnd = { status: "completed" | "interrupted" } | { status: "failed"; message: string };

export async function playTurn(text: string, excuses: Excuses, voice: PlainVoice): Promise<TurnEnd> {
  if (readScript()?.signedOut) return { status: "failed", message: excuses.signedOut };
  try {
    await play(plainActions(text, excuses), wholeVoice(voice, excuses));
    return { status: "completed" };
  } catch (error) {
    if (error instanceof Failure) return { status: "failed", message: error.message };
    if (voice.signal.aborted) return { status: "interrupted" };
    throw error;
  }
}

export function plainActions(text: string, { product }: Excuses, { joined = false } = {}): Action[] {
  const lean = !process.env.TAMSEL_MANAGED_TURN;
  return actionsFor({ text, lean, joined, first: false, readOnly: false }, product);
}

export function wholeVoice(voice: PlainVoice, excuses: Excuses): Voice {
  return {
    runHelper: () => Promise.reject(new Failure("This stand-in has no subagents.")),
    refuse: (refusal) => new Failure(refusalWords(refusal, excuses)),
    standingPrompt: () => "",
    readJoins: () => [],
    goDeaf() {},
    cutBlock() {},
    retry() {},
    fallBack() {},
    ...voice,
  };
}

function refusalWords(refusal: Refusal, excuses: Excuses): string {
  const { signedOut, refusedKey = signedOut, usageLimit, overloaded = "529 Overloaded" } = excuses;
  const words = {
    overloaded,
    "too-many-requests": "Too many requests",
    "bad-key": refusedKey,
    "usage-limit": usageLimit,
  };
  return words[refusal];
}
