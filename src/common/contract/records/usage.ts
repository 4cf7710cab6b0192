import type { AgentCli } from "./clis.ts";

/** What a run of an agent spent. */
export interface TokenUsage {
  input: number;
  output: number;
  cacheRead?: number;
  cacheWrite?: number;
  costUsd: number;
}

interface TokenSums {
  input: number;
  output: number;
  cacheRead: number;
  /** Input and output. */
  total: number;
  answers: number;
  /** Reviews from before reviews kept their tokens. */
  oldReviews: number;
}

/** What one model spent in one role. */
export interface ModelShare {
  label: string;
  /** The CLI as it was shown; may be empty. */
  cli: string;
  role: "Agent" | "Reviewer";
  input: number;
  output: number;
  total: number;
  /** A whole percent; the shares of a chat or project add up to 100. */
  pct: number;
}

export interface ChatProperties extends TokenSums {
  title: string;
  startedAt: number;
  models: ModelShare[];
}

export interface ProjectProperties extends TokenSums {
  chats: number;
  models: (ModelShare & { chats: number })[];
  lastActiveAt: number;
  /** Chats that could not be read. */
  unread: number;
}

export interface UsagePeriod {
  input: number;
  output: number;
  tokens: number;
  turns: number;
  chats: number;
  projects: number;
  durationMs: number;
}

interface UsageCount {
  tokens: number;
  turns: number;
}

/** One login, or every login of one account. */
export interface UsageLogin {
  cli: string;
  id: string;
  account: string;
}

/** The agents' token usage over some projects. */
export interface AgentUsageSummary {
  totals: UsagePeriod;
  /** The last 7 and the last 30 days, counted back from now. */
  week: UsagePeriod;
  month: UsagePeriod;
  /** Oldest day first, today last; `date` as YYYY-MM-DD. */
  daily: (UsageCount & { date: string })[];
  /** How many of the last days the bars draw. */
  chartDays: number;
  models: (UsageCount & { label: string; cli: string; share: number })[];
  projects: (UsageCount & { path: string; name: string; share: number })[];
  hours: (UsageCount & { hour: number })[];
  durations: { key: "under1" | "1to5" | "5to15" | "15to30" | "over30"; label: string; turns: number }[];
  /** Whose figures these are; null for everyone's. `untracked` counts turns saved without a login. */
  login: (UsageLogin & { untracked: number }) | null;
  accounts: (UsageLogin & { turns: number })[];
  agents: AgentCli[];
}

export interface SignedInLogin {
  cli: AgentCli;
  id: string;
  label: string;
  account: string;
}

/** How much of one allowance is used. */
export interface UsageWindow {
  label: string;
  usedPercent: number;
  /** 0 when the CLI gave no time that could be read. */
  resetsAt: number;
  /** The reset in the CLI's own words, where it writes prose. */
  resetText: string;
  /** Which models share the limit. */
  info?: string;
}

export interface LoginUsage {
  cli: AgentCli;
  id: string;
  label: string;
  account: string;
  plan: string;
  windows: UsageWindow[];
  /** Why there are no fresh figures; empty when they are fresh. */
  error: string;
  at: number;
  /** Grok only: the end of its billing period. */
  resetsAt?: number;
}
