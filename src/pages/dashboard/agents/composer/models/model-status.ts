/** Above an agent's models, how fresh they are; and in their place when it has none, why. */

import { type AgentCli, CLI_FACTS } from "../../../../../common/rules/clis/agent-clis.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { spinnerElement } from "../../../../design/markup.ts";
import { here } from "../../../../shared/platform-words.ts";
import { openAgentSettings } from "../../model/settings/agent-settings.ts";
import { catalog } from "../../model/settings/model-choices.ts";
import { modelStatusLine, refreshToolModels } from "../../model/settings/model-refresh.ts";
import { leaveFor } from "./model-menu-parts.ts";

const ICONS = { plain: null, found: "check", done: "check", failed: "warning" } as const;

export function modelStatusRow(cli: AgentCli): HTMLElement {
  const { label } = CLI_FACTS[cli];
  const { text, tone } = modelStatusLine(cli);
  const isBusy = tone === "busy";
  const icon = isBusy ? spinnerElement("sm") : ICONS[tone] && iconElement(ICONS[tone], 14);
  const button = refreshButton(
    cli,
    isBusy,
    "t-btn--link",
    iconElement("retry", 12),
    tone === "failed" ? "Try again" : "Refresh",
  );
  button.dataset.tip = isBusy ? `Checking ${label} now` : `Ask ${label} which models it has now`;
  return h(
    "div",
    { class: "agent-model-status", role: "status", "data-cli": cli, "data-tone": tone },
    icon,
    h("span", {}, text),
    button,
  );
}

/** Only the line is replaced, so that the list under it keeps its place. */
export function redrawModelStatus(menu: HTMLElement): void {
  const line = menu.querySelector<HTMLElement>(".agent-model-status");
  if (!line) return;
  const next = modelStatusRow(line.dataset.cli as AgentCli);
  if (next.textContent === line.textContent) return;
  const hadFocus = line.contains(document.activeElement);
  line.replaceWith(next);
  if (hadFocus) next.querySelector("button")!.focus({ preventScroll: true });
}

export function modelEmptyPane(cli: AgentCli): HTMLElement {
  const isBusy = isLookingFor(cli);
  const again = isBusy ? [spinnerElement("sm"), "Checking..."] : [iconElement("retry", 12), "Check again"];
  const click = () => leaveFor(openAgentSettings);
  return h(
    "div",
    { class: "agent-model-missing", role: "status" },
    h("strong", {}, `No ${CLI_FACTS[cli].label} models showing`),
    h("p", {}, whyNoModels(cli)),
    refreshButton(cli, isBusy, "", ...again),
    h(
      "button",
      { type: "button", class: "t-btn t-btn--sm t-btn--link", "data-focus": "empty-settings", click },
      "Open Agent settings",
    ),
  );
}

export function whyNoModels(cli: AgentCli): string {
  const { label } = CLI_FACTS[cli];
  if (isLookingFor(cli)) return here(`Looking for ${label} on this Mac. This can take a few seconds.`);
  if (catalog.refreshes.get(cli)?.phase === "missing")
    return here(
      `Tamsel looked just now and could not find ${label} on this Mac. If you removed it, you can install it again in Agent settings.`,
    );
  if (catalog.installed[cli]) return `${label} did not list any models.`;
  return here(`Tamsel could not find ${label} on this Mac when it last looked.`);
}

function isLookingFor(cli: AgentCli): boolean {
  return catalog.loading || catalog.refreshes.get(cli)?.phase === "checking";
}

/** The button keeps the focus while it is busy, and when the line takes the empty pane's place. */
function refreshButton(
  cli: AgentCli,
  isBusy: boolean,
  look: string,
  ...content: (Node | string)[]
): HTMLElement {
  return h(
    "button",
    {
      type: "button",
      class: `t-btn t-btn--sm ${look}`,
      "aria-disabled": String(isBusy),
      "data-focus": `refresh-${cli}`,
      click: () => isBusy || refreshToolModels(cli),
    },
    ...content,
  );
}
