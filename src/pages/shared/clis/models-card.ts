/** Settings > Models: what a new chat starts with, and each agent's models. */

import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { isEnabled, type ModelPrefs, resolveDefault } from "../../../common/rules/clis/agent-model-prefs.ts";
import { h } from "../../design/elements.ts";
import { keepingFocus } from "../../design/focus-stops.ts";
import { inlineResult } from "../../design/hud.ts";
import { spinnerElement } from "../../design/markup.ts";
import type { MenuItem } from "../../design/menu.ts";
import { openLayers } from "../../design/open-layer.ts";
import type { CreateCard } from "../settings-card.ts";
import { choiceButton, group, groups, row, rowButton } from "../settings-rows.ts";
import { changePrefs, groupWithTools, PREFS_CHANGED, readPrefs } from "./card-parts.ts";
import { ModelReads } from "./model-reads.ts";
import { MENU_CLOSED, menuButton, modelName, modelsBlock } from "./models-block.ts";

const NEW_AGENT = [
  { value: "last", label: "Last used" },
  { value: "default", label: "Agent default" },
] as const;

export const agentModels: CreateCard = (dashboard) => {
  const reads = new ModelReads(draw);
  const newAgent = choiceButton(
    "Agent model for new chats",
    () => NEW_AGENT,
    (value) => changePrefs((prefs) => Object.assign(prefs, { newAgent: value })),
  );
  const reviewer = h("div");
  const list = h("div", { id: "agentModelsList" });
  const result = h("span", { role: "status" });
  const refreshAll = rowButton("Refresh all", async () => {
    if (refreshAll.ariaDisabled === "true") return;
    result.replaceChildren();
    const { text, error } = await reads.refreshAll();
    inlineResult(result, text, { error });
  });

  const element = groups(
    group(
      "New chats",
      row(
        {
          title: "Agent",
          description: "Start with the last used model or that agent's default model below.",
          words: "default agent model new chat start",
        },
        newAgent.element,
      ),
      row(
        {
          title: "Reviewer",
          description: "Which agent checks a new chat's changes, with its default model below.",
          words: "default reviewer review model new chat",
        },
        reviewer,
      ),
    ),
    groupWithTools(
      {
        title: "Agents",
        words: "models refresh default hide picker enable disable agent type sign in",
        intro:
          "Turn an agent type off to hide it from the model picker and sign-in options. Its accounts and model settings stay saved. Turn individual models off below.",
      },
      [result, refreshAll],
      list,
    ),
  );

  function draw(): void {
    // Not while a menu is open: it stands on a button here and gives the focus back to it. `MENU_CLOSED`
    // draws later.
    if ([list, reviewer].some((drawn) => drawn.contains(openLayers.menu?.anchor ?? null))) return;
    const prefs = readPrefs();
    newAgent.show(prefs.newAgent);
    refreshAll.ariaDisabled = String(reads.isRefreshingAll || !reads.catalog);
    keepingFocus(element, () => {
      reviewer.replaceChildren(
        menuButton("Reviewer for new chats", reviewerLabel(prefs), () => reviewerItems(reads, prefs)),
      );
      list.replaceChildren(...(reads.catalog ? blocks(prefs) : [waiting()]));
    });
  }

  function blocks(prefs: ModelPrefs): HTMLElement[] {
    const rank = (cli: AgentCli) => Number(!reads.isInstalled(cli));
    const setUp = () => dashboard.showView("settings", "agents");
    return AGENT_CLIS.toSorted((one, other) => rank(one) - rank(other)).map((cli) =>
      modelsBlock(cli, reads, prefs, setUp),
    );
  }

  function waiting(): HTMLElement {
    const again = rowButton("Try again", () => reads.load({ force: true }), "t-btn--link");
    const said = reads.loadError
      ? [reads.loadError, again]
      : [spinnerElement("sm"), "Reading the model lists..."];
    return h("div", { class: "agent-card-block agent-models__status", role: "status" }, ...said);
  }

  window.addEventListener(PREFS_CHANGED, draw);
  element.addEventListener(MENU_CLOSED, () => queueMicrotask(draw));
  draw();
  // The saved lists cost no process, and let the search find a model by its name.
  void reads.loadSaved();
  return { element, show: () => void reads.load() };
};

function reviewerLabel(prefs: ModelPrefs): string {
  const { newReviewer } = prefs;
  if (newReviewer === "off") return "Off";
  if (newReviewer === "last") return "Use last chat's model";
  const { label } = CLI_FACTS[newReviewer];
  return isEnabled(prefs, newReviewer) ? label : `Off (${label} disabled)`;
}

function reviewerItems(reads: ModelReads, prefs: ModelPrefs): MenuItem[] {
  const item = (
    value: ModelPrefs["newReviewer"],
    label: string,
    sub: string | undefined,
    disabled = false,
  ) => ({
    label,
    sub,
    disabled,
    checked: value === prefs.newReviewer,
    act: () => changePrefs((stored) => Object.assign(stored, { newReviewer: value })),
  });

  function agentItem(cli: AgentCli) {
    const { label } = CLI_FACTS[cli];
    if (!reads.catalog) return item(cli, label, undefined);
    if (!reads.isInstalled(cli)) return item(cli, label, "Not set up", true);
    const { choiceId } = resolveDefault(reads.catalog.choices, prefs, cli);
    return choiceId
      ? item(cli, label, `Default: ${modelName(reads, choiceId)}`)
      : item(cli, label, "No models yet", true);
  }

  return [
    item("off", "Off", "No review unless you turn it on in the chat"),
    item("last", "Use last chat's model", "The reviewer model you picked last"),
    "-",
    { header: true, label: "Agent defaults" },
    ...AGENT_CLIS.filter((cli) => isEnabled(prefs, cli)).map(agentItem),
  ];
}
