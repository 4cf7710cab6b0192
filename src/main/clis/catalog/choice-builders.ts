import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { ModelRow } from "./built-in-models.ts";
import { FULL_LADDERS } from "./effort-ladders.ts";
import { opencodeLabel } from "./opencode-names.ts";

const CLAUDE_FAST_NOTE = "Faster output, paid from usage credits";

/** What every choice has, and all that is known of a model which no list names. */
export function bareChoice(cli: AgentCli, { model, label }: ModelRow): ModelChoice {
  return { id: `${cli}:${model}`, cli, cliLabel: CLI_FACTS[cli].label, model, label: label || model };
}

/** A row with the blanks filled in that its list left. */
export function choiceOf(cli: Exclude<AgentCli, "cursor">, row: ModelRow): ModelChoice {
  const choice = { ...bareChoice(cli, row), effortLevels: [...(row.effortLevels ?? FULL_LADDERS[cli])] };
  const { description = "", contextWindow = 0, alias = "", fast = false, ultrafast = false, isOwn } = row;
  const defaultEffort = row.defaultEffort || (cli === "codex" ? "medium" : "high");
  switch (cli) {
    case "claude":
      return { ...choice, fast, fastNote: fast ? CLAUDE_FAST_NOTE : "" };
    case "codex": {
      const fastNote = (fast && row.fastNote) || "";
      const ultrafastNote = (ultrafast && row.ultrafastNote) || "";
      return { ...choice, description, defaultEffort, fast, fastNote, ultrafast, ultrafastNote, isOwn };
    }
    case "agy":
      return { ...choice, defaultEffort };
    case "grok":
      return { ...choice, description, defaultEffort, contextWindow };
    case "muse":
      return { ...choice, defaultEffort, contextWindow };
    case "kimi":
      return { ...choice, alias, description, defaultEffort, contextWindow };
    case "opencode": {
      const label = row.label || opencodeLabel(row.model);
      return { ...choice, label, description, effortLevels: [], defaultEffort: "", contextWindow };
    }
  }
}
