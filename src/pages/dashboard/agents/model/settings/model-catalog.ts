/** The view's copy of the model catalogue. A live read takes seconds, so the list of the last run shows first. */
import type { Answer } from "../../../../../common/contract/answers.ts";
import type { ModelCatalog } from "../../../../../common/contract/records/clis.ts";
import { viewIsShown } from "../frame.ts";
import { answerWithin } from "../late-answers.ts";
import { redraw } from "../redraw.ts";
import { redrawLimitOffers } from "./logins.ts";
import {
  awaitsFirstModels,
  catalog,
  noAgentInstalled,
  runnableChoices,
  silentAgents,
} from "./model-choices.ts";

const READ_GAP_MS = 30_000;
/** How often the models are read while the window just stands there. Each read starts every CLI. */
const UNASKED_READ_MS = 600_000;
export const READ_TIMEOUT_MS = 60_000;
const SAVED_AGAIN_MS = 500;
/**
 * The first pause before agents without models are asked again. It doubles, since each try starts their CLI.
 */
const SILENT_AGAIN_MS = 5_000;

type CatalogAnswer = Answer<ModelCatalog> | undefined;

/** One read at a time, shared by all who ask, and none soon after the last. */
export function loadModelCatalog(): Promise<void> {
  const recent = catalog.readAt !== null && Date.now() - catalog.readAt < READ_GAP_MS;
  if (!recent) catalog.request ??= readCatalog();
  return catalog.request ?? Promise.resolve();
}

/** Resolves once it is known whether a chat can run here. */
export async function agentsKnown(): Promise<void> {
  if (runnableChoices().length === 0) await Promise.race([catalog.request, catalog.firstList]);
  if (awaitsFirstModels() && catalog.asking) await answerWithin(READ_TIMEOUT_MS, catalog.asking);
}

/** Reads at once, however recent the last read is. */
export function reloadModelCatalog(): Promise<void> {
  catalog.readAt = null;
  return loadModelCatalog();
}

/** Keeps the list fresh while somebody can see it. */
export function bindModelCatalogRefresh(): void {
  const refresh = () => {
    if (viewIsShown()) void loadModelCatalog();
  };
  const outdated = () => {
    catalog.readAt = null;
    refresh();
  };
  let lookedAt = 0;
  /** Users come back a hundred times a day, and OpenCode's list alone costs them seconds of a core and 400 MB. */
  const returned = () => {
    if (catalog.readAt === null || runnableChoices().length === 0) return refresh();
    if (!viewIsShown() || Date.now() - lookedAt < READ_GAP_MS) return;
    lookedAt = Date.now();
    void lookForNewAgents();
  };
  setInterval(refresh, UNASKED_READ_MS);
  window.addEventListener("focus", returned);
  window.addEventListener("online", refresh);
  new MutationObserver(returned).observe(document.body, { attributeFilter: ["class"] });
  window.addEventListener("tamsel:agents-rechecked", outdated);
  window.zpAgent.onModelsChanged(outdated);
  // The view may say that no agent is installed while one is being installed by the set-up.
  let installed = 0;
  window.zpAgent.onInstallState(({ rows }) => {
    const before = installed;
    installed = Object.values(rows).filter(({ status }) => status === "installed").length;
    if (installed > before) void Promise.resolve(catalog.request).then(outdated);
  });
  window.addEventListener("tamsel:model-catalog", (event) => {
    const listed = (event as CustomEvent<{ catalog: CatalogAnswer }>).detail.catalog;
    if (!usableModelCatalog(listed)) return;
    catalog.readAt = Date.now();
    applyModelCatalog(listed);
  });
}

async function readCatalog(): Promise<void> {
  catalog.loading = true;
  catalog.error = "";
  redraw.composer();
  const reading = answerWithin(READ_TIMEOUT_MS, window.zpAgent.listModels());
  if (!runnableChoices().length) catalog.firstList = showSavedModelCatalog();

  const listed = await reading;
  if (usableModelCatalog(listed)) {
    applyModelCatalog(listed);
    for (const [cli, { phase }] of catalog.refreshes)
      if (phase === "failed" || phase === "missing") catalog.refreshes.delete(cli);
  } else catalog.error = "Could not load models.";
  const hadNoAgent = noAgentInstalled();
  catalog.loading = false;
  catalog.readAt = Date.now();
  catalog.request = null;
  redrawAfter(hadNoAgent);
  keepAskingSilentAgents();
}

/** This also has the user's PATH and variables read anew, which may have changed in a terminal. */
async function lookForNewAgents(): Promise<void> {
  const listed = await answerWithin(READ_TIMEOUT_MS, window.zpAgent.listModels({ newOnly: true }));
  if (usableModelCatalog(listed)) applyModelCatalog(listed);
  keepAskingSilentAgents();
}

function keepAskingSilentAgents(): void {
  catalog.asking ??= askSilentAgents().finally(() => {
    catalog.asking = null;
  });
}

async function askSilentAgents(): Promise<void> {
  for (let pause = SILENT_AGAIN_MS; silentAgents().length > 0; pause *= 2) {
    await Promise.all(
      silentAgents().map(async (cli) => {
        const listed = await answerWithin(READ_TIMEOUT_MS, window.zpAgent.refreshModels(cli));
        if (usableModelCatalog(listed)) applyModelCatalog(listed);
      }),
    );
    if (silentAgents().length > 0) await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

/**
 * Shows the saved list until the live one is read. On a first launch there is none until the main process has
 * found the CLIs. That is long before the last of them has answered, so the saved list is asked for until
 * then.
 */
async function showSavedModelCatalog(): Promise<void> {
  while (catalog.loading && !runnableChoices().length) {
    const saved = await window.zpAgent.listSavedModels().catch(() => undefined);
    if (usableModelCatalog(saved) && !runnableChoices().length) applyModelCatalog(saved);
    if (!runnableChoices().length) await new Promise((resolve) => setTimeout(resolve, SAVED_AGAIN_MS));
  }
}

export function usableModelCatalog(listed: CatalogAnswer): listed is { ok: true } & ModelCatalog {
  return listed?.ok === true && listed.choices.length > 0;
}

export function applyModelCatalog({ choices, effortByCli, installed, checks }: ModelCatalog): void {
  const hadNoAgent = noAgentInstalled();
  Object.assign(catalog, { choices, effortByCli, installed, checks });
  for (const choice of choices) catalog.effortLadders.set(choice.id, choice);
  redrawAfter(hadNoAgent);
  redrawLimitOffers();
}

/** All is redrawn if an agent has appeared or gone, since an empty conversation says whether there is one. */
function redrawAfter(hadNoAgent: boolean): void {
  if (noAgentInstalled() === hadNoAgent) redraw.composer();
  else redraw.all();
}
