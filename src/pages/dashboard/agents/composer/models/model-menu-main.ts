/** The model menu's first face, with the model's name, its speed and its effort, and the list of speeds behind it. */

import { effortLabel } from "../../../../../common/rules/clis/effort-levels.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement, inlineIconElement } from "../../../../design/icons.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { folderGit } from "../../model/projects/folder-git.ts";
import { activeRole, type RoleState, type Speed } from "../../model/settings/composer-settings.ts";
import { shortModelLabel } from "../../model/settings/model-choices.ts";
import { setReview, setSpeed } from "../../model/settings/settings-changes.ts";
import { effortSlider } from "./effort-slider.ts";
import { listBox, listHead, listRow, moveFocus, neighbourRow } from "./model-menu-parts.ts";
import type { ModelMenu } from "./model-menu-state.ts";

const SPEED_NAMES: Record<Speed, string> = { standard: "Standard", fast: "Fast", ultrafast: "Ultrafast" };

const NO_GIT = "This folder is not a Git repository, so changes in it are not reviewed.";

const AUTO_WORDS = {
  agent: { level: "Each message", note: "Auto picks the model and effort for each message." },
  reviewer: {
    level: "Each review",
    note: "Auto picks the model and effort for each review, from the size of the change.",
  },
};

export function mainFace(menu: ModelMenu): Node[] {
  const role = activeRole(menu.tab);
  const level = h("span", { class: "agent-role__level" }, levelWord(role));
  level.classList.toggle("is-top", role.isTop);
  const name = shortModelLabel(role.choice, role.choiceId);
  const nameButton = h(
    "button",
    {
      type: "button",
      class: "agent-role__model",
      "aria-label": `${name}, ${levelWord(role)}. Change model`,
      "data-focus": "name",
      click: () => menu.show({ view: "models", rail: "", query: "" }),
    },
    h("span", { class: "agent-role__name" }, name),
    " ",
    level,
    iconElement("chevron-right", 12),
  );
  const head = h(
    "div",
    { class: "agent-role" },
    h("span", {}, leftSlot(menu, role)),
    nameButton,
    h("span", {}, role.role === "reviewer" && reviewSwitch(role)),
  );
  const effort = role.choice?.auto
    ? h("p", { class: "agent-effort-note" }, AUTO_WORDS[role.role].note)
    : effortSlider(role, level);
  effort.classList.toggle("is-off", !role.on);
  return isWithoutGit(role) ? [head, effort, h("p", { class: "agent-git-note" }, NO_GIT)] : [head, effort];
}

/**
 * Whether review is on in a folder without Git. A reviewer reads what Git says has changed: here, nothing.
 */
export function isWithoutGit({ role, on }: RoleState): boolean {
  return role === "reviewer" && on && folderGit.hasRepositories.get(workFolder()?.cwd ?? "") === false;
}

export function speedListFace(menu: ModelMenu): Node[] {
  const { role, choice, speed: current } = activeRole(menu.tab);
  const speeds = (["standard", "fast", "ultrafast"] as const).filter(
    (speed) => speed === "standard" || choice?.[speed],
  );
  const rows = speeds.map((speed) =>
    listRow({
      focusKey: `speed-${speed}`,
      name: SPEED_NAMES[speed],
      note: speed === "standard" ? "" : "Increased usage",
      selected: speed === current,
      pick: () => setSpeed(role, speed),
    }),
  );
  const list = listBox("Speed", ...rows);
  list.addEventListener("keydown", (event) => moveFocus(event, neighbourRow(list, event)));
  const note = { standard: "", fast: choice?.fastNote, ultrafast: choice?.ultrafastNote }[current];
  return [listHead(menu, "Speed"), list, h("p", { class: "agent-speed-note" }, note)];
}

function levelWord({ role, on, choice, effort }: RoleState): string {
  if (!on) return "Off";
  return choice?.auto ? AUTO_WORDS[role].level : effortLabel(effort) || "No effort";
}

function leftSlot(menu: ModelMenu, role: RoleState): Node | false {
  if (role.choice?.fast || role.choice?.ultrafast) return speedBolt(menu, role);
  return role.role === "reviewer" && iconElement("search", 16, "agent-role__mark");
}

/** With one faster speed it is a switch; with two it leads to their list. */
function speedBolt(menu: ModelMenu, { role, on, choice, speed }: RoleState): HTMLElement {
  const fast = speed !== "standard";
  const note = choice?.fastNote ? ` ${choice.fastNote}.` : "";
  const asSwitch = {
    role: "switch",
    "aria-checked": String(fast),
    "aria-label": "Fast mode",
    title: `Fast mode ${fast ? "on" : "off"}.${note}${on ? "" : " Used once review is on."}`,
    click: () => setSpeed(role, fast ? "standard" : "fast"),
  };
  const asDoor = {
    "aria-haspopup": "listbox",
    "aria-label": "Speed",
    title: `Speed: ${SPEED_NAMES[speed]}. Change speed.`,
    click: () => menu.show({ view: "speed" }),
  };
  const bolt = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn agent-role__bolt",
      "data-focus": "bolt",
      ...(choice?.ultrafast ? asDoor : asSwitch),
    },
    inlineIconElement("bolt"),
  );
  bolt.classList.toggle("is-on", fast);
  return bolt;
}

function reviewSwitch({ on, choiceId, effort }: RoleState): HTMLElement {
  return h("button", {
    type: "button",
    class: "t-switch",
    role: "switch",
    "aria-checked": String(on),
    "aria-label": "Review",
    "data-focus": "review",
    title: on
      ? "Review on. Turn off to hide the reviewer."
      : "Review off. Turn on to have each answer reviewed.",
    click: () => setReview(on ? "" : choiceId, effort),
  });
}
