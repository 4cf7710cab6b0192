import { type AgentCli, perCli } from "../../../common/rules/clis/agent-clis.ts";
import { agyFamilyOf } from "./agy-slugs.ts";
import { BUILT_IN_MODELS } from "./built-in-models.ts";

/** Which of a CLI's models the picker may show. What a model can do always comes from the CLI's own list. */
export interface Offer {
  /** In the picker's order. For agy these are families. */
  offered: readonly string[];
  /** Whether models that are neither offered nor blocked show too. */
  auto: boolean;
  blocked: readonly string[];
}

/** Muse and Cursor show whatever they list, in their own order. */
export type GovernedCli = Exclude<AgentCli, "muse" | "cursor">;

export function builtInOffers(): Record<AgentCli, Offer> {
  return perCli((cli) => ({
    offered: builtInOffered(cli),
    auto: cli !== "claude" && cli !== "codex",
    blocked: [],
  }));
}

function builtInOffered(cli: AgentCli): string[] {
  if (cli === "muse" || cli === "cursor") return [];
  const models = BUILT_IN_MODELS[cli].map(({ model }) => model);
  return cli === "agy" ? models.map(agyFamilyOf) : models;
}
