import type { NewTerminal } from "../../src/common/contract/terminals.ts";
import type { AgentScript } from "../agent-cli/script.ts";
import type { BackendScenario } from "../backend/scenario.ts";
import type { Step } from "../frame.ts";

/** What `npm run demo` can play. Whatever a scene leaves out goes on as it was. */
export interface Scene {
  /** What one sees, for the list in the terminal. */
  about: string;
  backend?: BackendScenario;
  programs?: Record<string, Step[] | AgentScript>;
  /** An agent that is started in a terminal, with a worktree of a small repository. */
  terminal?: Pick<NewTerminal, "agentName" | "coderChoiceId" | "reviewerChoiceId">;
  /** These count only for the scene that the demo is started with. */
  env?: Record<string, string>;
}
