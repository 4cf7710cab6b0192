import type { AgentCli } from "../../common/contract/records/clis.ts";

/** The limit of a turn whose caller names none. */
export const TURN_TIMEOUT_MS = 30 * 60_000;

/** How long a turn that has answered waits for a turn that the CLI still owes it. Claude takes about 0.3 s. */
export const WARM_QUIET_MS = 10_000;

/** How long a turn waits for the last process on its thread to exit. Codex takes about 4 s. */
export const CODEX_EXIT_WAIT_MS = 10_000;

/** How long a kept process may take to open its session. A busy computer has needed more than half of it. */
export const START_TIMEOUT_MS = 60_000;

/** How long Stop waits for an interrupted turn to end, before its process is ended. It takes about 0.1 s. */
export const INTERRUPT_GRACE_MS = 3000;

/** Without it Claude gives up on its background agents after ten minutes, and exits as if all were well. */
export const CLAUDE_CHAT_ENV = { CLAUDE_CODE_PRINT_BG_WAIT_CEILING_MS: "0" } as const;

export const HELD_SETTINGS_NOTE =
  "Background agents are still running in this chat, so this message uses the settings they started with. Your new settings apply once they finish.";

export const HELD_ACCESS_NOTE =
  "Background agents are still running in this chat, with other permissions than this message has. It is sent when they finish, or when you stop them in Tasks.";

export const COPIED_THREAD_NOTE =
  "This chat was still open in a terminal. It goes on here in a copy, without what you write there from now on.";

export const UNFINISHED_MESSAGE =
  "The CLI exited without a completed turn. Send another message to recover the saved session.";
export const UNNAMED_ERROR = "The agent reported an error.";

/** How long Codex and OpenCode may be without their service before the chat says so. Codex' five quick tries take about as long. */
export const LONG_BREAK_MS = 5000;

/**
 * Each CLI's context window in tokens, assumed until the CLI measures it. It is the smallest among the CLI's
 * models, so that the context meter fills too early (a nuisance) rather than too late (lost work).
 */
export const CONTEXT_WINDOWS = {
  claude: 200_000,
  codex: 258_400,
  agy: 1_000_000,
  grok: 256_000,
  muse: 1_007_997,
  kimi: 256_000,
  opencode: 200_000,
  cursor: 200_000,
} as const satisfies Record<AgentCli, number>;

export function contextWindowFor(choiceId = ""): number {
  const [cli] = choiceId.split(":");
  return Object.entries(CONTEXT_WINDOWS).find(([id]) => id === cli)?.[1] ?? 200_000;
}
