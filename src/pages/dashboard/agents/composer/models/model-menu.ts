/** The popover in which the model, its effort, its speed and its login are chosen. */
import "./model-menu.css";
import { h } from "../../../../design/elements.ts";
import { menu as popups } from "../../../../design/menu.ts";
import { placeAtAnchor } from "../../../../design/menu-placement.ts";
import { GAP } from "../../../../design/placement.ts";
import { segmented } from "../../../../design/segmented.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { activeChatRecord } from "../../model/chats/selection.ts";
import { focusedPane } from "../../model/panes.ts";
import { inspectFolderGit } from "../../model/projects/folder-git.ts";
import { activeRole } from "../../model/settings/composer-settings.ts";
import { loginsFor } from "../../model/settings/logins.ts";
import { listedChoices, type Role } from "../../model/settings/model-choices.ts";
import { listedGroups, modelListFace } from "./model-list.ts";
import { emptyMenuNote, whyMenuIsEmpty } from "./model-menu-empty.ts";
import { isWithoutGit, mainFace, speedListFace } from "./model-menu-main.ts";
import { type ModelMenu, type ModelMenuPlace, modelMenu } from "./model-menu-state.ts";
import { redrawModelStatus, whyNoModels } from "./model-status.ts";

const FACES = { main: mainFace, models: modelListFace, speed: speedListFace };
const LEAST_HEIGHT = 160;

/** Where the focus goes when the control that had it is gone: the first of these that is there. */
const FIRST_FOCUS = [
  '[data-focus="search"]',
  '[data-focus="slider"]:enabled',
  '[data-focus="name"]',
  '[aria-selected="true"]',
  ".agent-model-menu__face button",
];

const START = { tab: "agent", view: "main", rail: "", query: "", fromComposer: false } as const;

export function showModelMenu(
  chip: HTMLElement,
  start: Partial<ModelMenuPlace> & { fromComposer?: boolean },
): void {
  const tabs = h("div", { class: "t-seg--block agent-model-menu__tabs", "aria-label": "Which agent" });
  const face = h("div", { class: "agent-model-menu__face" });
  const listening = new AbortController();
  const onClose = () => {
    listening.abort();
    modelMenu.open = null;
  };
  const popup = popups.open({ anchor: chip, className: "agent-model-menu", onClose });
  popup.ariaLabel = "Model and effort";
  popup.append(tabs, face);

  let drawnFrom = "";
  let hasLookedAtFolder = false;
  const menu: ModelMenu = {
    ...START,
    ...start,
    show(place) {
      Object.assign(menu, place);
      draw();
    },
    refresh() {
      // Turning review off takes the reviewer's chip away from under its menu.
      if (chip.hidden) showModelMenu(focusedPane().part("agentModelBtn"), menu);
      else if (drawnFrom !== shownFacts(menu.tab)) draw();
      else redrawModelStatus(popup);
    },
    stepBack() {
      if (menu.query) menu.show({ query: "" });
      else if (menu.view !== "main" && !menu.fromComposer) menu.show({ view: "main" });
      else {
        popups.close();
        if (menu.fromComposer) focusComposer();
      }
    },
  };

  async function lookAtFolder(): Promise<void> {
    hasLookedAtFolder = true;
    await inspectFolderGit(workFolder()?.cwd ?? "");
    if (modelMenu.open === menu) menu.refresh();
  }

  function draw(): void {
    if (menu.tab === "reviewer" && !hasLookedAtFolder) void lookAtFolder();
    drawnFrom = shownFacts(menu.tab);
    const empty = listedChoices().length === 0;
    tabs.hidden = empty || menu.view !== "main";
    popup.dataset.view = empty ? "empty" : menu.view;
    keepingFocus(popup, () => {
      face.replaceChildren(...(empty ? emptyMenuNote() : FACES[menu.view](menu)));
      placeModelMenu(popup, chip);
    });
    face.querySelector('[role="option"][aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
  }

  const options = [
    { value: "agent", label: "Agent" },
    { value: "reviewer", label: "Reviewer" },
  ] as const;
  segmented<Role>(tabs, { options, value: menu.tab, onChange: (tab) => menu.show({ tab }) });
  const { signal } = listening;
  window.addEventListener("resize", () => placeModelMenu(popup, chip), { signal });
  modelMenu.open = menu;
  draw();
}

/** Everything the faces are drawn from. While it stays the same, a drag or a half-made click is left alone. */
function shownFacts(tab: Role): string {
  const role = activeRole(tab);
  const listed = listedGroups(role.choiceId).map(({ cli, models }) =>
    models.length > 0 ? models : whyNoModels(cli),
  );
  const login = activeChatRecord()?.accountId;
  const emptiness = listedChoices().length === 0 && whyMenuIsEmpty();
  return JSON.stringify([role, listed, loginsFor(role.choiceId), login, emptiness, isWithoutGit(role)]);
}

function placeModelMenu(popup: HTMLElement, chip: HTMLElement): void {
  popup.style.maxHeight = `${Math.max(LEAST_HEIGHT, chip.getBoundingClientRect().top - 2 * GAP)}px`;
  placeAtAnchor(popup, chip, "top-start");
}

/** The focus stays inside the menu, even when a redraw removes the focused control. */
function keepingFocus(popup: HTMLElement, draw: () => void): void {
  const before = document.activeElement as HTMLElement | null;
  const caret = before instanceof HTMLInputElement ? before.selectionStart : null;
  draw();
  if (before !== popup && popup.contains(before) && before?.checkVisibility()) return;

  const same = `[data-focus="${CSS.escape(before?.dataset.focus ?? "")}"]:enabled`;
  const controls = [same, ...FIRST_FOCUS].map((selector) => popup.querySelector<HTMLElement>(selector));
  const next = controls.find((control) => control?.checkVisibility()) ?? popup;
  next.focus({ preventScroll: true });
  if (caret !== null && next.matches(same)) (next as HTMLInputElement).setSelectionRange(caret, caret);
}
