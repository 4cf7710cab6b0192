import type { EffortLadder, ModelChoice } from "../../../common/contract/records/clis.ts";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { EffortLevel } from "../../../common/rules/clis/effort-levels.ts";

/** Lowest first, for a model whose list gives it no ladder of its own. */
export const FULL_LADDERS: Readonly<Record<AgentCli, readonly EffortLevel[]>> = {
  claude: ["low", "medium", "high", "xhigh", "max", "ultracode"],
  codex: ["low", "medium", "high", "xhigh", "max", "ultra"],
  agy: ["low", "medium", "high", "max"],
  grok: ["low", "medium", "high", "xhigh"],
  muse: ["low", "medium", "high", "xhigh", "max"],
  kimi: ["low", "high", "max"],
  // The user's own OpenCode settings decide.
  opencode: [],
  // Its efforts are models of their own.
  cursor: [],
};

/** A model's effort levels, with its default and its highest. The list is a copy. */
export function ladderOf(choice: ModelChoice): EffortLadder {
  const effortLevels = [...(choice.effortLevels ?? FULL_LADDERS[choice.cli])];
  const isTop = (level: EffortLevel) =>
    level === "ultracode" || (level === "ultra" && choice.cli === "codex");
  return {
    effortLevels,
    defaultEffort: startOf(choice, effortLevels),
    topEffort: effortLevels.find(isTop) ?? "",
  };
}

function startOf({ cli, defaultEffort }: ModelChoice, ladder: EffortLevel[]): EffortLevel | "" {
  const rung = (level: string | undefined) => ladder.find((each) => each === level);
  if (cli === "codex") return rung(defaultEffort || "medium") ?? ladder[1] ?? ladder[0] ?? "";
  return rung(defaultEffort) ?? rung("high") ?? ladder.at(-1) ?? "";
}
