import type { AgentEvent } from "../agent-events.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import type { AgentInterruptGuard } from "../stopping/agent-interrupt-guard.ts";
import type { TurnApprovals } from "./turn-approvals.ts";

/** A picture as the CLIs take it beside a message's text. */
export interface ImageBlock {
  type: "image";
  source: { type: "base64"; media_type: string; data: string };
}

export interface JoinRequest {
  /** The caller's name for the message. */
  id: string;
  text: string;
  images?: readonly ImageBlock[];
  attached?: readonly string[];
}

export type JoinAnswer = { ok: true } | { ok: false; reason: "empty" | "no-turn" | "closed" | "refused" };
export type UnjoinAnswer = { ok: true } | { ok: false; reason: "no-turn" | "read" };

/** How a running turn takes a further message, and gives it back. */
export interface LiveJoin {
  join(message: JoinRequest): Promise<JoinAnswer>;
  unjoin(id: string): Promise<UnjoinAnswer>;
}

/** One `send`, as the agent and the turn's runner share it. */
export interface Turn {
  readonly setup: TurnSetup;
  readonly images: readonly ImageBlock[];
  readonly attached: readonly string[];
  /** Nothing is sent: this is the turn that the CLI began by itself. */
  readonly adopt: boolean;
  readonly objection?: () => Promise<string>;
  readonly approvals: TurnApprovals;
  readonly guard: AgentInterruptGuard;
  /** The session as it is now; every `session` event changes it. */
  readonly sessionId: () => string;
  /** Listeners run at once and may stop the turn, so what was true before this call need not be after it. */
  emit(event: AgentEvent): void;

  /** The message is a command of the CLI's, and went alone. */
  isCommand: boolean;
  /** Stop was requested. A runner that waits without having set `terminate` checks this afterwards. */
  stopped: boolean;
  /** The end is decided. From here on nothing stops or joins the turn. */
  settled: boolean;
  /** Called at most once, by Stop, after the open approvals were cancelled, and never once the turn has settled. */
  terminate?: () => void;
  liveJoin?: LiveJoin;
}
