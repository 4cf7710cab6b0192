import type { AgentCli } from "../../../common/contract/records/clis.ts";
import { followAgy } from "./clis/agy-helpers.ts";
import { followClaude } from "./clis/claude-helpers.ts";
import { followCodex } from "./clis/codex-helpers.ts";
import { followCursor } from "./clis/cursor-helpers.ts";
import { followGrok } from "./clis/grok-helpers.ts";
import { followMuse } from "./clis/muse-helpers.ts";
import type { Follow } from "./follower.ts";

/** The CLIs whose helpers the app can follow. */
export const FOLLOWERS: Partial<Record<AgentCli, Follow>> = {
  claude: followClaude,
  codex: followCodex,
  grok: followGrok,
  agy: followAgy,
  muse: followMuse,
  cursor: followCursor,
};
