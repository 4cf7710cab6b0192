/** What the model menu says when there is nothing to pick. */
import { h } from "../../../../design/elements.ts";
import { openAgentSettings, openModelSettings } from "../../model/settings/agent-settings.ts";
import { reloadModelCatalog } from "../../model/settings/model-catalog.ts";
import { awaitsFirstModels, catalog, modelPrefs } from "../../model/settings/model-choices.ts";
import { leaveFor } from "./model-menu-parts.ts";

const NOTES = {
  disabled: {
    head: "No enabled agent has models.",
    body: "Enable an agent type in Settings > Models, or set up an enabled agent in Settings > Agents.",
    again: "",
  },
  reading: {
    head: "Reading the model list.",
    body: "Tamsel is asking the agent CLIs which models they offer. This takes a moment the first time after opening.",
    again: "",
  },
  failed: { head: "Could not load models.", body: "Try reading the model list again.", again: "Retry" },
  none: {
    head: "No agent is installed.",
    body: "Tamsel works with Claude Code, Codex, Agy, Grok, Muse Code, Kimi Code and OpenCode. Install one, then sign in under Settings, Agents.",
    again: "Check again",
  },
};

export function whyMenuIsEmpty(): keyof typeof NOTES {
  if (modelPrefs().disabledClis.length) return "disabled";
  if (catalog.loading || awaitsFirstModels()) return "reading";
  return catalog.error ? "failed" : "none";
}

export function emptyMenuNote(): Node[] {
  const why = whyMenuIsEmpty();
  const { head, body, again } = NOTES[why];
  const note = h(
    "div",
    { class: "agent-model-note", role: "status" },
    h("p", { class: "agent-model-note__head" }, head),
    h("p", { class: "agent-model-note__body" }, body),
    why === "disabled" &&
      h(
        "button",
        { type: "button", class: "t-btn t-btn--sm", click: () => leaveFor(openModelSettings) },
        "Open model settings",
      ),
    why === "none" &&
      h(
        "button",
        { type: "button", class: "t-btn t-btn--sm", click: () => leaveFor(openAgentSettings) },
        "Add an agent",
      ),
    again !== "" &&
      h("button", { type: "button", class: "t-btn t-btn--sm", click: reloadModelCatalog }, again),
  );
  return [note];
}
