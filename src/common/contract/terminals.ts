import type { Answer } from "./answers.ts";
import { inPieces, notice, packedNotice, push, request } from "./operations.ts";
import type {
  AgentTerminal,
  SessionUsage,
  Shell,
  TerminalChunk,
  TerminalReplay,
  TerminalReview,
  TerminalStatus,
} from "./records/terminals.ts";
import { terminalInputPieces } from "./terminal-input.ts";

const packInput = (id: string, data: string) => ({ id, data });
const packSize = (id: string, cols: number, rows: number) => ({ id, cols, rows });

/** Agents that run in a terminal, and the shells of the terminal pane. */
export const terminalOperations = {
  createTerminal: request<[payload: NewTerminal], Answer<{ terminal: AgentTerminal }>>(),
  /** Oldest first. */
  listTerminals: request<[], { ok: true; terminals: AgentTerminal[] }>(),
  attachTerminal: request<[id: string], Answer<{ terminal: AgentTerminal } & TerminalReplay>>(),
  writeTerminal: inPieces(packedNotice(packInput), (id, data) =>
    terminalInputPieces(data).map((piece): [string, string] => [id, piece]),
  ),
  resizeTerminal: packedNotice(packSize),
  closeTerminal: request<[id: string], { ok: true }>(),
  onTerminalData: push<{ id: string } & TerminalChunk>(),
  onTerminalExit: push<AgentTerminal>(),
  onUsage: push<{ id: string; usage: SessionUsage; bar: string }>(),
  onState: push<{ id: string; status: string; working: boolean }>(),
  onReview: push<{ id: string } & TerminalReview>(),
  /** The agent's terminal that the user sees; empty for none. */
  setVisibleSession: notice<[id: string]>(),
  /** An agent has been started in this terminal, which the page is to bring on screen. */
  onFocusSession: push<{ id: string }>(),
  /** Without a folder the shell starts in the home folder. */
  createShell: request<[payload: { cwd?: string; cols?: number; rows?: number }], Answer<{ shell: Shell }>>(),
  /** Shells outlast a page that is closed or loaded again. */
  listShells: request<[], { ok: true; shells: Shell[] }>(),
  attachShell: request<[id: string], Answer<{ status: TerminalStatus } & TerminalReplay>>(),
  writeShell: packedNotice(packInput),
  resizeShell: packedNotice(packSize),
  closeShell: request<[id: string], { ok: true }>(),
  /** Whether a command runs in front, in a shell or an agent's terminal. Refused where the system doesn't tell. */
  shellIsBusy: request<[id: string], Answer<{ busy: boolean }>>(),
  onShellData: push<{ id: string } & TerminalChunk>(),
  onShellExit: push<Shell>(),
  /** The page has drawn a shell's or an agent's terminal up to this chunk. Output is pushed only a little ahead of it. */
  terminalDrawn: packedNotice((id: string, seq: number) => ({ id, seq })),
};

export interface NewTerminal {
  cwd: string;
  /** Names the agent, its worktree and its branch; `title` stands in for it. */
  agentName?: string;
  title?: string;
  /** These two are on unless false. */
  useWorktree?: boolean;
  fullPermissions?: boolean;
  coderChoiceId?: string;
  reviewerChoiceId?: string;
  spaceId?: string;
  /** The login to run on; without one, the active login. */
  accountId?: string;
  cols?: number;
  rows?: number;
}
