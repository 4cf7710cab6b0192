/** The view's copy of the model catalogue. A live read takes seconds, so the list of the last run shows first. */
import type { Answer } from "../../../../contract/answers.ts";
import type { ModelCatalog } from "../../../../contract/records/agents.ts";
import { viewIsShown } from "../frame.ts";
import { answerWithin } from "../late-answers.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { noAgentInstalled } from "./model-choices.ts";

const READ_GAP_MS = 30_000;
const READ_TIMEOUT_MS = 60_000;

type CatalogAnswer = Answer<ModelCatalog> | undefined;

/** One read at a time, shared by all who ask, and none soon after the last. */
export function loadModelCatalog(): Promise<void> {
  const { composer } = state;
  const recent =
    composer.modelCatalogReadAt !== null && Date.now() - composer.modelCatalogReadAt < READ_GAP_MS;
  if (!recent) composer.modelCatalogRequest ??= readCatalog();
  return composer.modelCatalogRequest ?? Promise.resolve();
}

/** Reads at once, however recent the last read is. */
export function reloadModelCatalog(): Promise<void> {
  state.composer.modelCatalogReadAt = null;
  return loadModelCatalog();
}

/** Keeps the list fresh while somebody can see it. */
export function bindModelCatalogRefresh(): void {
  const refresh = () => {
    if (viewIsShown()) void loadModelCatalog();
  };
  const outdated = () => {
    state.composer.modelCatalogReadAt = null;
    refresh();
  };
  setInterval(refresh, READ_GAP_MS);
  window.addEventListener("focus", refresh);
  window.addEventListener("online", refresh);
  new MutationObserver(refresh).observe(document.body, { attributeFilter: ["class"] });
  window.addEventListener("tamsel:agents-rechecked", outdated);
  window.zpAgent.onModelsChanged(outdated);
  window.addEventListener("tamsel:model-catalog", (event) => {
    const { catalog } = (event as CustomEvent<{ catalog: CatalogAnswer }>).detail;
    if (!usableModelCatalog(catalog)) return;
    state.composer.modelCatalogReadAt = Date.now();
    applyModelCatalog(catalog);
  });
}

async function readCatalog(): Promise<void> {
  state.modelsLoading = true;
  state.modelCatalogError = "";
  redraw.composer();
  const reading = answerWithin(READ_TIMEOUT_MS, window.zpAgent.listModels());
  if (!state.modelChoices.length) void showSavedModelCatalog();

  const catalog = await reading;
  if (usableModelCatalog(catalog)) applyModelCatalog(catalog);
  else state.modelCatalogError = "Could not load models.";
  state.modelsLoading = false;
  state.composer.modelCatalogReadAt = Date.now();
  state.composer.modelCatalogRequest = null;
  redraw.composer();
}

async function showSavedModelCatalog(): Promise<void> {
  const saved = await window.zpAgent.listSavedModels().catch(() => undefined);
  if (usableModelCatalog(saved) && !state.modelChoices.length) applyModelCatalog(saved);
}

function usableModelCatalog(catalog: CatalogAnswer): catalog is { ok: true } & ModelCatalog {
  return catalog?.ok === true && catalog.choices.length > 0;
}

function applyModelCatalog({ choices, effortByCli }: ModelCatalog): void {
  const hadNoAgent = noAgentInstalled();
  state.modelChoices = choices;
  state.effortByCli = effortByCli;
  for (const choice of choices) state.effortLadders.set(choice.id, choice);
  // The conversation's empty screen says whether there is an agent to talk to.
  if (noAgentInstalled() === hadNoAgent) redraw.composer();
  else redraw.all();
}
