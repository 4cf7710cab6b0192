export type AgentCli = "claude" | "codex" | "agy" | "grok" | "muse" | "kimi" | "opencode" | "cursor";

/** How much a model reasons. */
export type EffortLevel =
  "none" | "minimal" | "low" | "medium" | "high" | "xhigh" | "max" | "ultra" | "ultracode";

/** One login of one agent CLI. */
export interface AgentProfile {
  /** "default" for the login that is on the computer anyway. */
  id: string;
  cli: AgentCli;
  label: string;
  /** The login's own configuration folder; empty for the default one. */
  dir: string;
  /** The e-mail address the CLI last named; empty when not known. */
  account: string;
  /** These three are 0 for "never". */
  createdAt: number;
  lastUsedAt: number;
  lastRateLimitedAt: number;
}

export interface LoginStatus {
  id: string;
  label: string;
  dir: string;
  account: string;
  /** Null when the CLI's answer gave no verdict, which is not the same as signed out. */
  loggedIn: boolean | null;
  /** The CLI has not answered yet. `loginStatus` waits for it. */
  isLate?: true;
  /** How it is signed in, in the CLI's words; may be empty. */
  method: string;
  active: boolean;
}

export interface AgentStatus {
  id: AgentCli;
  label: string;
  installed: boolean;
  path: string;
  canLogin: boolean;
  canLogout: boolean;
  profiles: LoginStatus[];
  /** What to do first when the CLI is missing; empty when it is there. */
  note: string;
  /** Only on Claude's row. */
  modelChecks?: ModelCheck[];
}

/** A model that is offered only once the user's own CLI was seen to accept it. */
export interface ModelCheck {
  model: string;
  label: string;
  /** "hidden" after a definite no, "checking" while there is no verdict. */
  state: "hidden" | "checking";
  reason: string;
  /** When it was last tried; 0 when never. */
  at: number;
}

/** A piece of what the running sign-in prints, then how it ended. */
export type SignInOutput = { cli: AgentCli; profileId: string } & (
  | { text: string; exited?: undefined; done?: undefined }
  | { text: string; exited: true; exitCode: number; done?: undefined }
  | { done: true; loggedIn: true; account: string }
  | { done: true; loggedIn: false; error: string }
);

/** One of the services OpenCode can sign in to. */
export interface SignInProvider {
  id: string;
  name: string;
  /** Which ways it offers: in the browser, with an API key. */
  browser: boolean;
  key: boolean;
}

/** A chat moved to the next login because its own ran out of quota. `from` and `to` are labels. */
export interface LoginMove {
  cli: AgentCli;
  chatId: string;
  from: string;
  to: string;
}

export type InstallFailure =
  "blocked" | "antivirus" | "disk" | "unsupported" | "network" | "denied" | "wont-start" | "failed" | "busy";

export type InstallRow = { id: AgentCli; label: string } & (
  | { status: "queued" | "waiting-lock" | "checking" | "cancelled" }
  /** `p` is the part done, 0 to 1, when the installer reports sizes. */
  | { status: "installing"; p?: number; done: string; step: string }
  | { status: "installed"; version: string; path: string }
  /** `command` is what the user can run by hand instead. */
  | { status: "failed"; kind: InstallFailure; detail: string; command: string }
);

export interface InstallState {
  /** Whether this operating system can install agent CLIs at all. */
  supported: boolean;
  running: boolean;
  /** The CLIs whose installer's address is not known. The user installs these by hand. */
  manual: AgentCli[];
  /** The address of each CLI's guide to installing it by hand, where there is one. */
  guides: Partial<Record<AgentCli, string>>;
  /** A CLI that was never queued has no row. */
  rows: Partial<Record<AgentCli, InstallRow>>;
}

/** Where variables are kept: a chat, a folder or worktree row, or (with an empty row id) the project. */
export type EnvScope = { repoPath: string; chatId: string } | { repoPath: string; worktreeId: string };

export interface EnvVariable {
  name: string;
  secret: boolean;
  /** Always empty for a secret. */
  value: string;
}

export interface EffortLadder {
  /** Lowest first; empty for a model without an effort setting. */
  effortLevels: EffortLevel[];
  defaultEffort: EffortLevel | "";
  /** The level that also spreads work over several agents. */
  topEffort: EffortLevel | "";
}

/** One model of one agent CLI. */
export interface ModelChoice {
  /** The CLI id, a colon and the model id, which may hold colons itself. */
  id: string;
  cli: AgentCli;
  cliLabel: string;
  model: string;
  label: string;
  /** Absent on a model that no list names any more. */
  effortLevels?: EffortLevel[];
  defaultEffort?: EffortLevel | "";
  description?: string;
  fast?: boolean;
  fastNote?: string;
  ultrafast?: boolean;
  ultrafastNote?: string;
  /** In tokens; 0 when not known. */
  contextWindow?: number;
  /** Kimi: the name a turn passes in place of the model id. */
  alias?: string;
  /** Codex: the model that the user's settings name with a provider of their own, which may have no other. */
  isOwn?: boolean;
  /** Cursor: the label without its effort word, and the model id that runs each effort. */
  selectedLabel?: string;
  effortModels?: Partial<Record<EffortLevel, string>>;
}

/** A model as the picker lists it. */
export type ListedModel = ModelChoice &
  EffortLadder & {
    /** Its CLI is on this computer. */
    available: boolean;
    /** The row that lets the app choose among the CLI's models. */
    auto?: true;
  };

export interface ModelCatalog {
  choices: ListedModel[];
  /** For a chat whose model is no longer among the choices. */
  effortByCli: Record<AgentCli, EffortLadder>;
  /** Where each CLI was found; empty when it was not. */
  installed: Partial<Record<AgentCli, string>>;
  /** When each CLI's own list was last read, and whether it answered with one. */
  checks: Partial<Record<AgentCli, { at: number; ok: boolean }>>;
  /** The list as the last run left it. */
  saved?: true;
  refreshed?: { cli: AgentCli; found: boolean; answered: boolean };
}

/** A skill or command that can be named with "/". */
export interface Skill {
  name: string;
  description: string;
  sources: SkillSource[];
  /** The skill's file from each source. A skill built into its CLI has none. */
  paths: Partial<Record<SkillSource, string>>;
  /** The CLIs that load it themselves. The others are given the file. */
  native: AgentCli[];
}

export type SkillSource = "claude" | "codex" | "tamsel";

export type ApprovalLevel = "ask" | "auto" | "full";

/** What a chat may do with the project: the mode as the composer's menu shows it. */
export interface OutputMode {
  id: string;
  label: string;
  description: string;
  /** An inline drawing, as markup. */
  icon: string;
}
