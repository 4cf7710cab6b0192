/** One agent in Settings > Models: how its list stands, its default, and which of its models the picker shows. */
import type { AgentCli, ListedModel } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import {
  type DefaultPick,
  isEnabled,
  type ModelPrefs,
  resolveDefault,
} from "../../../common/rules/clis/agent-model-prefs.ts";
import { effortName } from "../../../common/rules/clis/effort-levels.ts";
import { agentMarkElement } from "../../design/agent-marks.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { type MenuItem, menu } from "../../design/menu.ts";
import { after } from "../../design/motion.ts";
import { countLabel } from "../formats.ts";
import { here } from "../platform-words.ts";
import { switchButton } from "../settings-rows.ts";
import { changePrefs } from "./card-parts.ts";
import type { ModelReads } from "./model-reads.ts";

interface Block {
  cli: AgentCli;
  name: string;
  reads: ModelReads;
  prefs: ModelPrefs;
  models: ListedModel[];
  pick: DefaultPick;
}

/** The event that a `menuButton` sends when its menu has closed. */
export const MENU_CLOSED = "menu-closed";
/** How long a switch takes to slide. */
const SLIDE_MS = 160;

export function modelsBlock(
  cli: AgentCli,
  reads: ModelReads,
  prefs: ModelPrefs,
  setUp: () => void,
): HTMLElement {
  const name = CLI_FACTS[cli].label;
  const models = reads.modelsOf(cli);
  const block = {
    cli,
    name,
    reads,
    prefs,
    models,
    pick: resolveDefault(reads.catalog?.choices ?? [], prefs, cli),
  };
  const isOn = isEnabled(prefs, cli);
  const isUsable = isOn && reads.isInstalled(cli);
  const enable = slidingSwitch(`Enable ${name}`, `${cli}:enable`, isOn, (on, stored) => {
    stored.disabledClis = on
      ? stored.disabledClis.filter((other) => other !== cli)
      : [...stored.disabledClis, cli];
  });
  const head = h(
    "div",
    { class: "agent-setup-row" },
    h("span", { class: "agent-setup-row__mark" }, agentMarkElement(cli)),
    h(
      "div",
      { class: "agent-setup-row__text" },
      h("div", { class: "agent-setup-row__name" }, name),
      statusLine(block),
    ),
    isOn && refreshButton(block, setUp),
    h("span", { class: "agent-models__enable" }, "Enabled", enable),
  );
  return h(
    "div",
    { class: "agent-card-block", role: "group", "aria-label": name, "data-cli": cli },
    head,
    isUsable && defaultRow(block),
    isUsable && models.length > 0 && modelList(block),
  );
}

export function modelName(reads: ModelReads, choiceId: string): string {
  return (
    reads.catalog?.choices.find(({ id }) => id === choiceId)?.label ??
    choiceId.slice(choiceId.indexOf(":") + 1)
  );
}

export function menuButton(spoken: string, text: string, items: () => MenuItem[]): HTMLButtonElement {
  const onClose = () => anchor.dispatchEvent(new Event(MENU_CLOSED, { bubbles: true }));
  const click = ({ detail }: MouseEvent) =>
    menu.toggle(anchor, () =>
      menu.open({ anchor, items: items(), placement: "over", keyboard: detail === 0, onClose }),
    );
  const anchor: HTMLButtonElement = h(
    "button",
    {
      type: "button",
      class: "t-popup",
      "aria-haspopup": "menu",
      "aria-label": `${spoken}: ${text}`,
      "data-focus": spoken,
      click,
    },
    h("span", {}, text),
    iconElement("chevron-updown"),
  );
  return anchor;
}

function statusLine({ cli, name, reads, prefs, models }: Block): HTMLElement {
  const refresh = reads.refreshes.get(cli);
  const check = reads.catalog?.checks[cli];
  const line = (text: string, tone = "", icon?: Node) =>
    h(
      "div",
      { class: "agent-setup-row__line agent-models__status", role: "status", "data-tone": tone },
      icon,
      text,
    );
  const failure = (text: string) => line(text, "error", iconElement("warning", 14));
  const success = (text: string) => line(text, "success", iconElement("check", 14));

  if (!isEnabled(prefs, cli)) return line("Hidden from the model picker and sign-in options.");
  if (refresh?.phase === "checking") return line(`Checking ${name}...`, "", spinnerElement("sm"));
  if (!reads.isInstalled(cli)) return line(here("Not set up on this Mac."));
  // The age of the list isn't shown here: the time of the last check is that of the failure.
  if (refresh?.phase === "failed")
    return failure(`${name} did not answer.${models.length > 0 ? " Showing its last list." : ""}`);
  if (refresh?.phase === "read") {
    const { added, dropped } = refresh;
    const news = [
      added && `${countLabel(added, "new model")} found`,
      dropped && `${dropped} no longer offered`,
    ];
    return success(news.filter(Boolean).join(", ") || "No new models. Checked just now.");
  }
  if (models.length === 0) return failure(`${name} listed no models.`);
  const hidden = models.filter(({ id }) => prefs.hidden.includes(id)).length;
  const checked = check?.ok ? ` Checked ${ago(Date.now() - check.at)}.` : "";
  return line(`${countLabel(models.length, "model")}${hidden ? `, ${hidden} hidden` : ""}.${checked}`);
}

function ago(ms: number): string {
  const minutes = Math.floor(ms / 60_000);
  const hours = Math.floor(minutes / 60);
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes} min ago`;
  return `${hours < 24 ? countLabel(hours, "hour") : countLabel(Math.floor(hours / 24), "day")} ago`;
}

function refreshButton({ cli, name, reads, models }: Block, setUp: () => void): HTMLElement {
  const phase = reads.refreshes.get(cli)?.phase;
  const common = { type: "button", class: "t-btn t-btn--sm", "data-focus": `${cli}:refresh` };
  if (!reads.isInstalled(cli) && phase !== "checking")
    return h("button", { ...common, click: setUp }, "Set up...");
  const usual = models.length > 0 ? "Refresh" : "Check again";
  return h(
    "button",
    {
      ...common,
      "data-tip": `Ask ${name} which models it has now`,
      "aria-disabled": String(phase === "checking"),
      click: () => reads.refreshOne(cli),
    },
    phase === "failed" ? "Try again" : usual,
  );
}

function defaultRow(block: Block): HTMLElement {
  const { name, reads, models, pick } = block;
  const inUse = modelName(reads, pick.choiceId);
  const gone =
    pick.missing &&
    `${modelName(reads, pick.missing)} is no longer offered. ${name} uses ${inUse} until you pick another.`;
  const text =
    models.length > 0 ? gone || "For new chats and reviews." : `Available once ${name} lists its models.`;
  const model = menuButton(`${name} default model`, inUse || "No models", () => modelItems(block));
  model.disabled = models.length === 0;
  return h(
    "div",
    { class: "agent-models__default" },
    h(
      "div",
      {},
      "Default model",
      h("div", { class: "agent-setup-row__line", "data-tone": gone && "warning" }, text),
    ),
    model,
    models.length > 0 && levelControl(block),
  );
}

function setDefault({ cli }: Block, choiceId: string, effort: string): void {
  changePrefs((prefs) => {
    prefs.defaults[cli] = { choiceId, effort };
  });
}

function modelItems(block: Block): MenuItem[] {
  const { cli, name, reads, models, pick } = block;
  const auto = reads.catalog?.choices.find((choice) => choice.cli === cli && choice.auto);
  const shown = models.filter((model) => isShown(block, model));
  const items: MenuItem[] = [];
  if (auto) {
    const act = () => setDefault(block, auto.id, "");
    items.push(
      { label: "Auto", sub: "Picks the model and level for each message", checked: pick.auto, act },
      "-",
    );
  }
  items.push({ header: true, label: `${name} models` });
  for (const { id, label, effortLevels, defaultEffort } of shown) {
    const act = () =>
      setDefault(block, id, effortLevels.find((level) => level === pick.effort) ?? defaultEffort);
    items.push({ label, sub: reads.fresh.has(id) ? "New" : undefined, checked: id === pick.choiceId, act });
  }
  if (shown.length < models.length)
    items.push("-", {
      label: `${models.length - shown.length} hidden`,
      sub: "Turn them on in the list below",
      disabled: true,
    });
  return items;
}

function levelControl(block: Block): HTMLElement {
  const { name, models, pick } = block;
  const levels = models.find(({ id }) => id === pick.choiceId)?.effortLevels ?? [];
  const quiet = (text: string, tip: string) =>
    h("span", { class: "agent-models__quiet", "data-tip": tip }, text);
  if (pick.auto) return quiet("Picked each time", "Auto picks the level each time");
  if (levels.length === 0) return quiet("No levels", "This model has no level setting");
  return menuButton(`${name} default level`, effortName(pick.effort) || "Default", () =>
    levels.map((level) => ({
      label: effortName(level) || level,
      checked: level === pick.effort,
      act: () => setDefault(block, pick.choiceId, level),
    })),
  );
}

function isShown({ prefs, pick }: Block, { id }: ListedModel): boolean {
  return id === pick.choiceId || !prefs.hidden.includes(id);
}

function modelList(block: Block): HTMLElement {
  const { name, reads, models, pick } = block;
  const rows = models.map((model) => {
    const { id, label, fast } = model;
    const toggle = slidingSwitch(
      `Show ${label} in the model picker`,
      id,
      isShown(block, model),
      (on, prefs) => {
        prefs.hidden = on ? prefs.hidden.filter((other) => other !== id) : [...prefs.hidden, id];
      },
    );
    if (id === pick.choiceId) {
      toggle.ariaDisabled = "true";
      toggle.dataset.tip = "The default model always shows. Pick another default to hide it.";
    }
    return h(
      "li",
      { class: isShown(block, model) ? null : "is-hidden" },
      h("span", {}, label),
      fast &&
        h(
          "span",
          {
            class: "agent-models__bolt",
            role: "img",
            "aria-label": "Has fast mode",
            "data-tip": "Has fast mode",
          },
          iconElement("bolt", 12),
        ),
      reads.fresh.has(id) && h("span", { class: "t-badge t-badge--accent" }, "New"),
      id === pick.choiceId && h("span", { class: "t-badge" }, "Default"),
      toggle,
    );
  });
  const count = `${models.filter((model) => isShown(block, model)).length} of ${models.length} in the model picker`;
  return h(
    "div",
    { class: "agent-models__list" },
    h("div", {}, "Models", h("span", {}, count)),
    h("ul", { "aria-label": `${name} models` }, ...rows),
  );
}

/**
 * The card is drawn anew at every change of the preferences, so the change is only made when the switch has
 * slid.
 */
function slidingSwitch(
  label: string,
  key: string,
  on: boolean,
  store: (on: boolean, prefs: ModelPrefs) => void,
) {
  const button = switchButton(label, on, (wanted) => {
    if (button.ariaDisabled === "true") return;
    button.ariaChecked = String(wanted);
    after(SLIDE_MS, () => changePrefs((prefs) => store(wanted, prefs)));
  });
  button.dataset.focus = key;
  return button;
}
