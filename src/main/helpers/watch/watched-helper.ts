import type { Work } from "../../turns/index.ts";

export interface WatchedHelper {
  /** The CLI's own id of it. */
  readonly taskId: string;
  /** The call that started it; empty when the CLI names none. */
  toolUseId: string;
  /** A shell is a command that the main agent left running. */
  readonly kind: "agent" | "shell";
  name: string;
  askedTo: string;
  status: "running" | HelperEnding;
  /** Has answered, but still counts as running: what the helper left at work may rouse it to answer again. */
  rests: boolean;
  /** Ended with the process that the helper ran in. */
  lost: boolean;
  /** The turn that started it waits for it, and so has its answer. */
  readonly foreground: boolean;
  startedAt: number;
  /** 0 while it runs. */
  endedAt: number;
  tokens: number;
  tokenBasis: "processed" | "new";
  tools: number;
  durationMs: number;
  activity: string;
  /** Its final message, or as much of it as has arrived. */
  answer: string;
  /** Its entry in the record of what goes on. The report on its end takes that over. */
  work?: Work;
}

export type HelperEnding = "completed" | "failed" | "stopped";

/** Running totals. One that comes late never lowers a figure. */
export interface Figures {
  tokens?: number;
  tools?: number;
  durationMs?: number;
}

export interface End extends Figures {
  answer?: string;
  rests?: boolean;
  /** Who tells the user: the CLI in a turn that it begins by itself, the app by asking the agent, or nobody. */
  reporter: "cli" | "app" | "none";
}
