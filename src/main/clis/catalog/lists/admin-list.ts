/** The cloud's list of the models to offer, by which an admin adds, orders and blocks them without an app update. */

import { fieldsOf, isFields, listOf } from "../../../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../../../base/clock.ts";
import type { Log } from "../../../base/reporting.ts";
import { BUILT_IN_MODELS, type ModelRow } from "../built-in-models.ts";
import type { ModelLists } from "../model-lists.ts";
import { builtInOffers, type GovernedCli, type Offer } from "../offer-tables.ts";
import { type FileCache, isModelId, labelOr, trimmed } from "./list-rules.ts";

export interface AdminList {
  claude: readonly ModelRow[];
  offers: [GovernedCli, Offer][];
}

export interface AdminListParts {
  models: ModelLists;
  cache: FileCache;
  clock: Clock;
  log: Log;
  /** Null when the cloud gives none. Never rejects. */
  download(): Promise<unknown>;
  onChange(): void;
}

const GOVERNED_CLIS: GovernedCli[] = ["claude", "codex", "agy", "grok", "kimi", "opencode"];
const MAX_PER_CLI = 30;
const REFRESH_MS = 30 * 60_000;

/** A download that fails or makes no sense leaves everything as it was. */
export function createAdminListSync({ models, cache, clock, log, download, onChange }: AdminListParts) {
  let inUse = JSON.stringify(parseModelCatalog({ version: 1, agents: {} }));

  /** Returns whether that changed anything. */
  function use(list: AdminList | null): boolean {
    if (!list || JSON.stringify(list) === inUse) return false;
    inUse = JSON.stringify(list);
    models.useList("claude", list.claude);
    for (const [cli, offer] of list.offers) models.useOffer(cli, offer);
    return true;
  }

  async function refresh(): Promise<void> {
    const body = await download();
    const list = parseModelCatalog(body);
    if (list) cache.writeCache(body);
    if (!use(list)) return;
    log("[agent-models] agent model list updated from the admin panel");
    onChange();
  }

  return {
    loadSaved: () => void use(parseModelCatalog(cache.readCache())),
    start(): CancelTimer {
      void refresh();
      return clock.every(REFRESH_MS, refresh);
    },
  };
}

/** A CLI for which the cloud names nothing usable keeps its built-in list. */
function parseModelCatalog(body: unknown): AdminList | null {
  const { version, agents, auto, blocked } = fieldsOf(body);
  if (version !== 1 || !isFields(agents)) return null;
  const builtIn = builtInOffers();

  function offerOf(cli: GovernedCli): [GovernedCli, Offer] {
    const offered = entriesOf(fieldsOf(agents)[cli]).map(({ model }) => model);
    const said = fieldsOf(auto)[cli];
    const never = listOf(fieldsOf(blocked)[cli]).slice(0, MAX_PER_CLI).map(trimmed).filter(isModelId);
    const offer = {
      offered: offered.length > 0 ? offered : builtIn[cli].offered,
      auto: typeof said === "boolean" ? said : builtIn[cli].auto,
      blocked: [...new Set(never)],
    };
    return [cli, offer];
  }

  // What a model can do is never the admin's to say.
  const claude = entriesOf(agents.claude).map((entry) => ({
    ...BUILT_IN_MODELS.claude.find(({ model }) => model === entry.model),
    ...entry,
  }));
  return { claude: claude.length > 0 ? claude : BUILT_IN_MODELS.claude, offers: GOVERNED_CLIS.map(offerOf) };
}

function entriesOf(list: unknown): ModelRow[] {
  const rows = new Map<string, ModelRow>();
  for (const entry of listOf(list).slice(0, MAX_PER_CLI).map(fieldsOf)) {
    const model = trimmed(entry.model);
    if (isModelId(model) && !rows.has(model))
      rows.set(model, { model, label: labelOr(entry.label, model), checkFirst: entry.checkFirst === true });
  }
  return [...rows.values()];
}
