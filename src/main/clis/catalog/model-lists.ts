import type { ModelCatalog, ModelChoice } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, splitChoiceId } from "../../../common/rules/clis/agent-clis.ts";
import type { Clock } from "../../base/clock.ts";
import { cursorChoices } from "./agent-cursor-effort.ts";
import { agyFamilyOf } from "./agy-slugs.ts";
import { BUILT_IN_MODELS, type ModelRow } from "./built-in-models.ts";
import { bareChoice, choiceOf } from "./choice-builders.ts";
import type { ClaudeCliModel } from "./claude/claude-answers.ts";
import { type ClaudeSources, checkedRows, claudeRows } from "./claude/claude-rows.ts";
import { builtInOffers, type GovernedCli, type Offer } from "./offer-tables.ts";
import { agyMembers, offeredAgy, offeredRows } from "./offered-rows.ts";

/** The catalogue: each CLI's list in use, what is offered of it, and the choices that come of the two. */
export interface ModelLists {
  /**
   * A model that has left the catalogue is rebuilt from its id, so that its chats still run: whether it works is the
   * CLI's to say. Null for an id that names no CLI or no model. The copy shares its lists with the catalogue.
   */
  findChoice(choiceId: string): ModelChoice | null;
  listChoices(): ModelChoice[];
  /** The slugs of this model's family that agy itself has listed; none before it was asked. */
  liveAgySlugs(model: string): string[];
  /** Takes what a CLI listed in place of the list in use. An empty answer changes nothing, and returns false. */
  useList(cli: AgentCli, rows: readonly ModelRow[]): boolean;
  useOffer(cli: GovernedCli, offer: Offer): void;
  /** Takes Claude's own list, beside the one in use. An empty one changes nothing, and returns false. */
  useClaudeReport(rows: readonly ClaudeCliModel[]): boolean;
  useClaudeVerdicts(verdicts: ReadonlyMap<string, boolean>): void;
  /** The Claude models that are offered only after a probe. */
  checkedClaudeRows(): ReturnType<typeof checkedRows>;
  /** Records that a CLI was asked for its list, and whether it answered with one. */
  noteCliCheck(cli: AgentCli, ok: boolean): void;
  cliCheckStatus(): ModelCatalog["checks"];
}

export function createModelLists(clock: Clock): ModelLists {
  const listed: Partial<Record<AgentCli, readonly ModelRow[]>> = {};
  const offers = builtInOffers();
  const checks: ModelCatalog["checks"] = {};
  let reported: readonly ClaudeCliModel[] = [];
  let verdicts: ReadonlyMap<string, boolean> = new Map();
  let catalog = AGENT_CLIS.flatMap(choicesOf);

  function claudeSources(): ClaudeSources {
    return { listed: listed.claude ?? BUILT_IN_MODELS.claude, reported, offer: offers.claude, verdicts };
  }

  function choicesOf(cli: AgentCli): ModelChoice[] {
    if (cli === "claude") return claudeRows(claudeSources()).map((row) => choiceOf(cli, row));
    const rows = listed[cli] ?? BUILT_IN_MODELS[cli];
    if (cli === "cursor") return cursorChoices(rows);
    const offered =
      cli === "agy" ? offeredAgy(rows, offers.agy, "agy" in listed) : offeredRows(rows, offers[cli]);
    return offered.map((row) => choiceOf(cli, row));
  }

  function rebuildCache(): void {
    catalog = AGENT_CLIS.flatMap(choicesOf);
  }

  return {
    findChoice(choiceId) {
      const choice = catalog.find(({ id }) => id === choiceId);
      return choice ? { ...choice } : unlistedChoice(choiceId);
    },
    listChoices: () => catalog.map((choice) => ({ ...choice })),
    liveAgySlugs: (model) =>
      agyMembers(agyFamilyOf(model), listed.agy ?? [], offers.agy).map((row) => row.model),

    useList(cli, rows) {
      if (rows.length === 0) return false;
      listed[cli] = rows;
      rebuildCache();
      return true;
    },
    useOffer(cli, offer) {
      offers[cli] = offer;
      rebuildCache();
    },
    useClaudeReport(rows) {
      if (rows.length === 0) return false;
      reported = rows;
      rebuildCache();
      return true;
    },
    useClaudeVerdicts(latest) {
      verdicts = new Map(latest);
      rebuildCache();
    },
    checkedClaudeRows: () => checkedRows(claudeSources()),

    noteCliCheck(cli, ok) {
      checks[cli] = { at: clock.now(), ok };
    },
    cliCheckStatus: () => structuredClone(checks),
  };
}

function unlistedChoice(choiceId: string): ModelChoice | null {
  const { cli, model = "" } = splitChoiceId(choiceId) ?? {};
  if (cli === "cursor") return cursorChoices([{ model }])[0]!;
  return cli && model ? bareChoice(cli, { model }) : null;
}
