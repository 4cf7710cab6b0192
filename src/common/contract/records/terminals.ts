/** A piece of a terminal's output. `seq` counts 1, 2, 3 ... per terminal, so a piece that comes twice is drawn once. */
export interface TerminalChunk {
  seq: number;
  data: string;
}

/** What is kept of a terminal's output, and the size that its last screen was drawn for. */
export interface TerminalReplay {
  chunks: TerminalChunk[];
  cols: number;
  rows: number;
}

export type TerminalStatus = "running" | "ended" | "error";

/** What the reviewer of an agent in a terminal is at, or has come to. */
export type TerminalReview =
  | { event: "review-start"; round: number }
  | {
      event: "review-done";
      action: "PROCEED" | "REVISE_ACTOR" | "ESCALATE_TO_USER";
      findings: number;
      /** The agent has been given the findings. */
      isSent: boolean;
    }
  | { event: "review-error"; error: string };

/** An agent CLI that runs in a terminal of its own. */
export interface AgentTerminal {
  id: string;
  /** The project it was opened in. */
  spaceId: string;
  cwd: string;
  title: string;
  status: TerminalStatus;
  startedAt: number;
  repoPath: string;
  worktreePath: string;
  branchSlug: string;
  agentName: string;
  coderChoiceId: string;
  reviewerChoiceId: string;
  /** `usage` as one line of text. */
  usageBar: string;
  usage: SessionUsage | null;
  /** In the CLI's own word ("busy", "idle", "waiting" ...); empty until its log was found. */
  agentStatus: string;
  agentWorking: boolean;
  /** The latest news of the agent's review. */
  review: TerminalReview | null;
  /** Sentences for the user about how the session was prepared. */
  notes: string[];
}

/** A plain login shell of the terminal pane. */
export interface Shell {
  id: string;
  cwd: string;
  status: TerminalStatus;
  startedAt: number;
}

interface TokenCount {
  /** Everything the model read, cache included. */
  input: number;
  output: number;
  total: number;
}

export interface SessionUsage {
  responses: number;
  lastTurn: TokenCount;
  sessionTotals: TokenCount;
}
