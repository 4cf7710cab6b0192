/** How the model list groups, orders and finds its models. */
import type { ListedModel } from "../../../../../common/contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../../../common/rules/clis/agent-clis.ts";

export const RECENT_MODELS_MAX = 4;

/** A model stands under the agent that runs it, not under its maker: that agent's quota is what it spends. */
export interface ModelGroup {
  tool: string;
  models: ListedModel[];
}

export function modelTool(choice: ListedModel): string {
  return CLI_FACTS[choice.cli].label;
}

/** A tool that `isKept` has its group even without models. */
export function modelsByTool(
  choices: readonly ListedModel[],
  isKept = (_cli: AgentCli) => false,
): (ModelGroup & { cli: AgentCli })[] {
  return AGENT_CLIS.map((cli) => ({
    cli,
    tool: CLI_FACTS[cli].label,
    models: choices.filter((choice) => choice.cli === cli),
  })).filter(({ cli, models }) => models.length > 0 || isKept(cli));
}

/** A tool's name finds all of its models. */
export function searchModelGroups(groups: readonly ModelGroup[], query: string): ModelGroup[] {
  const wanted = query.trim().toLowerCase();
  const matches = (name: string) => name.toLowerCase().includes(wanted);
  return groups
    .map(({ tool, models }) => ({
      tool,
      models: models.filter(({ label }) => matches(tool) || matches(label)),
    }))
    .filter(({ models }) => models.length > 0);
}

/** The most picked first; the catalogue's order among equals. */
export function sortModels(
  models: readonly ListedModel[],
  picks: ReadonlyMap<string, number>,
): ListedModel[] {
  return models.toSorted((one, other) => (picks.get(other.id) ?? 0) - (picks.get(one.id) ?? 0));
}

export function recentModelIds(
  saved: readonly string[],
  currentId: string,
  availableIds: readonly string[],
): string[] {
  return [...new Set([currentId, ...saved])]
    .filter((id) => availableIds.includes(id))
    .slice(0, RECENT_MODELS_MAX);
}
