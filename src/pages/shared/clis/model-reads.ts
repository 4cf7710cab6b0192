/** The model lists as Settings holds them, and what its last Refresh of each agent brought. */
import type { Answer } from "../../../common/contract/answers.ts";
import type { AgentCli, ListedModel, ModelCatalog } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, CLI_FACTS, perCli } from "../../../common/rules/clis/agent-clis.ts";
import { after } from "../../design/motion.ts";
import { countLabel } from "../formats.ts";
import { answerOf } from "../main-answers.ts";

export type Refresh =
  { phase: "checking" | "failed" | "missing" } | { phase: "read"; added: number; dropped: number };

/** How long a reading of all lists holds, since it starts every CLI. A forced one comes sooner. */
const LIVE_READ_GAP_MS = 60_000;
const RESULT_MS = 6_000;

export class ModelReads {
  catalog: ModelCatalog | undefined;
  loadError = "";
  isRefreshingAll = false;
  readonly refreshes = new Map<AgentCli, Refresh>();
  /** The ids of the new models that a Refresh has found. */
  readonly fresh = new Set<string>();
  readonly #onChange: () => void;
  #liveAt = 0;
  #isLoading = false;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  /** The models of an agent, without Auto. */
  modelsOf(cli: AgentCli): ListedModel[] {
    return this.catalog?.choices.filter((choice) => choice.cli === cli && !choice.auto) ?? [];
  }

  isInstalled(cli: AgentCli): boolean {
    return Boolean(this.catalog?.installed[cli]);
  }

  async loadSaved(): Promise<void> {
    const saved = await answerOf(window.zpAgent.listSavedModels());
    if (saved.ok) this.catalog ??= saved;
    this.#onChange();
  }

  async load({ force = false } = {}): Promise<void> {
    if (this.#isLoading || (!force && Date.now() - this.#liveAt < LIVE_READ_GAP_MS)) return;
    this.#isLoading = true;
    this.loadError = "";
    this.#onChange();
    const answer = await this.#readAll();
    if (!answer.ok) this.loadError = answer.error || "Could not read the model lists.";
    this.#isLoading = false;
    this.#onChange();
  }

  async refreshOne(cli: AgentCli): Promise<void> {
    if (this.refreshes.get(cli)?.phase === "checking") return;
    const before = this.modelsOf(cli);
    this.refreshes.set(cli, { phase: "checking" });
    this.#onChange();
    const answer = this.#take(await answerOf(window.zpAgent.refreshModels(cli)));
    if (answer.ok && answer.refreshed?.found === false) this.refreshes.set(cli, { phase: "missing" });
    else this.#settle(cli, before, answer.ok && answer.refreshed?.answered === true);
    this.#onChange();
  }

  /** Reads all lists anew. Returns the outcome as a sentence. */
  async refreshAll(): Promise<{ text: string; error: boolean }> {
    const before = perCli((cli) => this.modelsOf(cli));
    const asked = AGENT_CLIS.filter((cli) => this.isInstalled(cli));
    for (const cli of asked) this.refreshes.set(cli, { phase: "checking" });
    this.isRefreshingAll = true;
    this.#onChange();

    const { ok } = await this.#readAll();
    // The full read leaves Claude out.
    if (ok && this.isInstalled("claude")) this.#take(await answerOf(window.zpAgent.refreshModels("claude")));
    const checked = AGENT_CLIS.filter((cli) => asked.includes(cli) || this.isInstalled(cli));
    let added = 0;
    for (const cli of checked) {
      if (this.isInstalled(cli))
        added += this.#settle(cli, before[cli], ok && this.catalog?.checks[cli]?.ok !== false);
      else this.refreshes.set(cli, { phase: "missing" });
    }
    this.isRefreshingAll = false;
    this.#onChange();

    if (!ok) return { text: "Could not read the model lists. Try again.", error: true };
    const silent = checked
      .filter((cli) => this.refreshes.get(cli)?.phase === "failed")
      .map((cli) => CLI_FACTS[cli].label);
    const found = `Checked ${countLabel(checked.length, "agent")}, ${added ? countLabel(added, "new model") : "no new models"}.`;
    if (silent.length === 0) return { text: found, error: false };
    return { text: `${found} ${silent.join(" and ")} did not answer.`, error: added === 0 };
  }

  async #readAll(): Promise<Answer<ModelCatalog>> {
    const answer = this.#take(await answerOf(window.zpAgent.listModels()));
    if (answer.ok) this.#liveAt = Date.now();
    return answer;
  }

  /** Keeps a new catalog, and hands it to the model menu. */
  #take(answer: Answer<ModelCatalog>): Answer<ModelCatalog> {
    if (!answer.ok) return answer;
    this.catalog = answer;
    window.dispatchEvent(new CustomEvent("tamsel:model-catalog", { detail: { catalog: answer } }));
    return answer;
  }

  /**
   * Compares an agent's list with the one before. Returns how many models are new: none if there was no list
   * before.
   */
  #settle(cli: AgentCli, before: ListedModel[], hasAnswered: boolean): number {
    if (!hasAnswered) {
      this.refreshes.set(cli, { phase: "failed" });
      return 0;
    }
    const only = (these: ListedModel[], others: ListedModel[]) =>
      these.filter(({ id }) => !others.some((other) => other.id === id));
    const added = before.length > 0 ? only(this.modelsOf(cli), before) : [];
    const result: Refresh = {
      phase: "read",
      added: added.length,
      dropped: only(before, this.modelsOf(cli)).length,
    };
    for (const { id } of added) this.fresh.add(id);
    this.refreshes.set(cli, result);
    after(
      RESULT_MS,
      () => this.refreshes.get(cli) === result && this.refreshes.delete(cli) && this.#onChange(),
    );
    return added.length;
  }
}
