/** The model menu's Refresh of one agent, and the words for how that agent's list stands. */
import { type AgentCli, CLI_FACTS } from "../../../../../common/rules/clis/agent-clis.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { answerWithin } from "../late-answers.ts";
import { redraw } from "../redraw.ts";
import { applyModelCatalog, READ_TIMEOUT_MS, usableModelCatalog } from "./model-catalog.ts";
import { catalog, type ModelRefresh, runnableChoices } from "./model-choices.ts";

export interface ModelStatus {
  text: string;
  tone: "plain" | "busy" | "found" | "done" | "failed";
}

const RESULT_MS = 5_000;

export async function refreshToolModels(cli: AgentCli): Promise<void> {
  const { refreshes } = catalog;
  if (refreshes.get(cli)?.phase === "checking") return;
  const offered = () => runnableChoices().flatMap((choice) => (choice.cli === cli ? choice.id : []));
  const before = offered();
  refreshes.set(cli, { phase: "checking" });
  redraw.composer();

  const listed = await answerWithin(READ_TIMEOUT_MS, window.zpAgent.refreshModels(cli));
  let result: ModelRefresh = { phase: "failed" };
  if (usableModelCatalog(listed)) {
    applyModelCatalog(listed);
    const added = offered().filter((id) => !before.includes(id)).length;
    if (!listed.refreshed?.found) result = { phase: "missing" };
    else if (listed.refreshed.answered) result = { phase: "read", added, isFirstList: before.length === 0 };
  }
  refreshes.set(cli, result);
  redraw.composer();
  if (result.phase === "read")
    setTimeout(() => refreshes.get(cli) === result && refreshes.delete(cli) && redraw.composer(), RESULT_MS);
}

export function modelStatusLine(cli: AgentCli, now = Date.now()): ModelStatus {
  const { label } = CLI_FACTS[cli];
  const refresh = catalog.refreshes.get(cli);
  const check = catalog.checks[cli];
  const checking = { text: `Checking ${label}...`, tone: "busy" } as const;
  if (refresh?.phase === "checking") return checking;
  if (refresh?.phase === "read") {
    if (refresh.added === 0) return { text: "No new models", tone: "done" };
    return {
      text: `${countLabel(refresh.added, refresh.isFirstList ? "model" : "new model")} found`,
      tone: "found",
    };
  }
  if (refresh?.phase === "failed" || check?.ok === false)
    return { text: `${label} did not answer. Showing its last list.`, tone: "failed" };
  if (check) return { text: `Checked ${checkedAgo(check.at, now)}`, tone: "plain" };
  return catalog.loading ? checking : { text: "", tone: "plain" };
}

export function checkedAgo(at: number, now: number): string {
  const seconds = Math.round((now - at) / 1000);
  if (seconds < 45) return "just now";
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  return `${hours < 24 ? countLabel(hours, "hour") : countLabel(Math.round(hours / 24), "day")} ago`;
}
