/** The model menu's list: a search across all agents, or a rail of agents beside the chosen one's models. */
import type { ListedModel } from "../../../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../../../common/rules/clis/agent-clis.ts";
import { isEnabled } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { agentMarkElement } from "../../../../design/agent-marks.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { menu as popups } from "../../../../design/menu.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { activeChatRecord } from "../../model/chats/selection.ts";
import { activeRole, type RoleState } from "../../model/settings/composer-settings.ts";
import { loginFor, loginsFor, redrawLimitOffers } from "../../model/settings/logins.ts";
import {
  listedChoices,
  modelPrefs,
  modelVendor,
  shortModelLabel,
} from "../../model/settings/model-choices.ts";
import {
  modelsByTool,
  modelTool,
  recentModelIds,
  searchModelGroups,
  sortModels,
} from "../../model/settings/model-list-rules.ts";
import { readModelPicks, readRecentModels } from "../../model/settings/model-memory.ts";
import { newModelIds, seenModelTools } from "../../model/settings/model-novelty.ts";
import { pickModel, saveComposerSettings } from "../../model/settings/settings-changes.ts";
import { listBox, listHead, listRow, moveFocus, neighbourRow, rowsIn } from "./model-menu-parts.ts";
import type { ModelMenu } from "./model-menu-state.ts";
import { modelEmptyPane, modelStatusRow } from "./model-status.ts";

const RECENT = "recent";

/** What one drawing of the list is made from. */
interface Listing {
  menu: ModelMenu;
  role: RoleState;
  groups: ReturnType<typeof listedGroups>;
  /** The tool of the model in use. */
  currentTool: string;
  picks: Map<string, number>;
  fresh: Set<string>;
}

export function modelListFace(menu: ModelMenu): Node[] {
  const role = activeRole(menu.tab);
  const groups = listedGroups(role.choiceId);
  const inUse = groups.find(({ models }) => models.some(({ id }) => id === role.choiceId));
  const currentTool = (inUse ?? groups.find(({ models }) => models.length > 0))?.tool ?? "";
  if (menu.rail !== RECENT && !groups.some(({ tool }) => tool === menu.rail)) menu.rail = currentTool;
  const fresh = newModelIds(groups.filter(({ models }) => models.length > 0));
  const listing = { menu, role, groups, currentTool, picks: readModelPicks(), fresh };

  const body = h("div", { class: "agent-model-body" });
  const drawBody = () =>
    body.replaceChildren(...(menu.query.trim() ? [results(listing)] : [rail(listing), modelPane(listing)]));
  const { box, field } = searchBox(menu, drawBody);
  field.addEventListener("keydown", (event) => onSearchKey(event, body));
  body.addEventListener("keydown", (event) => onRowKey(event, body, field));
  drawBody();
  return [listHead(menu, role.role === "agent" ? "Agent model" : "Reviewer model"), box, body];
}

/** An agent that has listed models before keeps its place when it lists none, so that there is something to press. */
export function listedGroups(choiceId: string) {
  const seen = seenModelTools();
  const prefs = modelPrefs();
  return modelsByTool(
    listedChoices(choiceId),
    (cli) => isEnabled(prefs, cli) && seen.includes(CLI_FACTS[cli].label),
  );
}

/** Typing draws only what is under the field, so that an input method can compose in it. */
function searchBox(menu: ModelMenu, drawBody: () => void) {
  const field = h("input", {
    type: "text",
    placeholder: "Search models",
    "aria-label": "Search models",
    autocomplete: "off",
    spellcheck: "false",
    value: menu.query,
    "data-focus": "search",
  });
  const clear = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn t-icon-btn--sm",
      "aria-label": "Clear search",
      hidden: !menu.query,
      click: () => menu.show({ query: "" }),
    },
    iconElement("x", 12),
  );
  field.addEventListener("input", () => {
    menu.query = field.value;
    clear.hidden = !menu.query;
    drawBody();
  });
  return { field, box: h("div", { class: "t-command__search" }, iconElement("search", 14), field, clear) };
}

function results(listing: Listing): HTMLElement {
  const { menu, groups, picks } = listing;
  const found = searchModelGroups(groups, menu.query).map(({ tool, models }) =>
    h(
      "div",
      { role: "group", "aria-label": tool },
      h("div", { class: "t-menu__label", "aria-hidden": "true" }, tool),
      ...sortModels(models, picks).map((model) => modelRow(listing, model)),
    ),
  );
  if (found.length) return h("div", { class: "agent-model-pane" }, listBox("Matching models", ...found));
  const click = () => menu.show({ query: "" });
  return h(
    "div",
    { class: "agent-model-none", role: "status" },
    h("p", {}, `No model matches "${menu.query.trim()}".`),
    h("button", { type: "button", class: "t-btn t-btn--link t-btn--sm", click }, "Clear search"),
  );
}

function rail({ menu, groups, currentTool }: Listing): HTMLElement {
  const tab = (entry: string, name: string, icon: Node) =>
    h(
      "button",
      {
        type: "button",
        class: "agent-model-tab",
        role: "tab",
        tabindex: entry === menu.rail ? 0 : -1,
        "aria-selected": String(entry === menu.rail),
        "aria-controls": "agentModelPane",
        "aria-label": entry === currentTool ? `${name}, has the model in use` : name,
        "data-focus": `rail-${entry}`,
        click: () => menu.show({ rail: entry }),
      },
      h("span", { class: "agent-chip__icon" }, icon),
      h("span", { class: "agent-model-tab__name" }, name),
      entry === currentTool && h("span", { class: "agent-model-tab__dot" }),
    );
  return h(
    "div",
    {
      class: "agent-model-rail",
      role: "tablist",
      "aria-orientation": "vertical",
      "aria-label": "Show models",
    },
    tab(RECENT, "Recent", iconElement("clock", 14)),
    divider(),
    ...groups.map(({ tool }) => tab(tool, tool, agentMarkElement(tool))),
  );
}

function modelPane(listing: Listing): HTMLElement {
  const group = listing.groups.find(({ tool }) => tool === listing.menu.rail);
  const column = (...parts: Node[]) =>
    h("div", { id: "agentModelPane", class: "agent-model-column", role: "tabpanel" }, ...parts);
  const scrolling = (...lists: Node[]) => h("div", { class: "agent-model-pane" }, ...lists);
  if (!group) return column(scrolling(recentModels(listing)));
  if (group.models.length === 0) return column(modelEmptyPane(group.cli));
  return column(modelStatusRow(group.cli), scrolling(toolModels(listing), ...accounts(listing)));
}

function recentModels(listing: Listing): HTMLElement {
  const offered = new Map(listing.groups.flatMap(({ models }) => models).map((model) => [model.id, model]));
  const ids = recentModelIds(readRecentModels(), listing.role.choiceId, [...offered.keys()]);
  const models = ids.flatMap((id) => offered.get(id) ?? []);
  return listBox("Recent models", ...models.map((model) => modelRow(listing, model, modelTool(model))));
}

function toolModels(listing: Listing): HTMLElement {
  const { menu, groups, picks } = listing;
  const models = sortModels(groups.find(({ tool }) => tool === menu.rail)?.models ?? [], picks);
  const auto = models.find((model) => model.auto);
  return listBox(
    `${menu.rail} models`,
    ...(auto ? [modelRow(listing, auto), divider()] : []),
    ...models.filter((model) => model !== auto).map((model) => modelRow(listing, model)),
  );
}

/** A login is pinned on a chat, so there is none to choose before the chat is made. */
function accounts({ menu, role, currentTool }: Listing): HTMLElement[] {
  const chat = activeChatRecord();
  const logins = loginsFor(role.choiceId);
  if (!chat || role.role !== "agent" || menu.rail !== currentTool || logins.length < 2) return [];
  const rows = logins.map((login) =>
    listRow({
      focusKey: `account-${login.id}`,
      name: login.label,
      note: login.account,
      selected: login === loginFor(chat, role.choiceId),
      pick() {
        saveComposerSettings({ accountId: login.id });
        leaveList(menu);
      },
    }),
  );
  return [h("div", { class: "t-menu__label" }, "Account"), listBox("Account", ...rows)];
}

function modelRow(
  { menu, role, fresh }: Listing,
  model: ListedModel,
  note = modelVendor(model),
): HTMLElement {
  return listRow({
    focusKey: `model-${model.id}`,
    // Cursor's variants differ in nothing but their level words.
    name: model.cli === "cursor" ? model.label : shortModelLabel(model, model.id),
    note,
    isNew: !model.auto && fresh.has(model.id),
    selected: model.id === role.choiceId,
    pick() {
      pickModel(role.role, model);
      // The card of a usage limit offers the models that were picked last.
      redrawLimitOffers();
      leaveList(menu);
    },
  });
}

function leaveList(menu: ModelMenu): void {
  if (menu.fromComposer) {
    popups.close();
    focusComposer();
  } else menu.show({ view: "main", query: "" });
}

function divider(): HTMLElement {
  return h("div", { class: "agent-model-rule", "aria-hidden": "true" });
}

function selectedOrFirstRow(body: HTMLElement): HTMLElement | undefined {
  const rows = rowsIn(body);
  return rows.find((row) => row.ariaSelected === "true") ?? rows[0];
}

function onSearchKey(event: KeyboardEvent, body: HTMLElement): void {
  if (event.isComposing) return;
  if (event.key === "ArrowDown") moveFocus(event, selectedOrFirstRow(body));
  else if (event.key === "ArrowUp") moveFocus(event, rowsIn(body).at(-1));
  else if (event.key === "Enter" && (event.target as HTMLInputElement).value.trim()) {
    // By default, Enter would press what has the focus once the model is picked.
    event.preventDefault();
    rowsIn(body)[0]?.click();
  }
}

function onRowKey(event: KeyboardEvent, body: HTMLElement, field: HTMLElement): void {
  const target = event.target as HTMLElement;
  const tabs = [...body.querySelectorAll<HTMLElement>('[role="tab"]')];
  if (tabs.includes(target)) onRailKey(event, body, tabs);
  else if (event.key === "ArrowLeft")
    moveFocus(
      event,
      tabs.find((tab) => tab.ariaSelected === "true"),
    );
  else if (event.key === "ArrowUp" && target === rowsIn(body)[0]) moveFocus(event, field);
  else moveFocus(event, neighbourRow(body, event));
}

function onRailKey(event: KeyboardEvent, body: HTMLElement, tabs: HTMLElement[]): void {
  if (event.key === "ArrowRight") moveFocus(event, selectedOrFirstRow(body));
  if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
  const next = tabs[tabs.indexOf(event.target as HTMLElement) + (event.key === "ArrowDown" ? 1 : -1)];
  moveFocus(event, next);
  next?.click();
}
