/** The helpers of a pane's chat, in view over its message box for as long as they work. */
import "./helper-list.css";
import type { HelperAgentView } from "../../../../common/contract/records/chat-work.ts";
import {
  type HelperLine,
  type HelperList,
  type HelperListChoices,
  helperListOf,
} from "../../../../common/rules/helpers/helper-list.ts";
import { fieldsOf, listOf } from "../../../../common/rules/loose-json.ts";
import { h, setText } from "../../../design/elements.ts";
import { iconButton, onPress } from "../../../design/icon-button.ts";
import { iconElement } from "../../../design/icons.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { everySecond } from "../../../design/motion.ts";
import { readStoredJson, writeStoredJson } from "../../../shared/page-store.ts";
import { helperNotes } from "../model/chats/helper-notes.ts";
import { ownState } from "../model/own-state.ts";
import { type Pane, paneSlots } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { announce } from "../model/view-events.ts";
import type { PanePart } from "../model/view-part.ts";
import { TASKS, taskList } from "./task-list.ts";

const STORE_KEY = "tamsel.helperList.v1";

const lists = ownState(() => ({ drawn: new WeakMap<Pane, string>() }));

export const helperList: PanePart = {
  slot: "foot",
  build: () => [
    h("section", {
      id: "agentHelperList",
      class: "agent-helper-list",
      "aria-label": "Subagents in this chat",
      hidden: true,
    }),
  ],
  follows: [TASKS, "composer"],
  draw,
};

function draw(pane: Pane): void {
  const host = pane.part("agentHelperList");
  const chatId = pane.chatId ?? "";
  const views = taskList.items.filter(
    (item): item is HelperAgentView => item.kind === "agent" && item.chatId === chatId,
  );
  const list = helperListOf(views, choicesFor(chatId), Date.now());
  host.hidden = list.hidden;
  keepTime();
  const { lines, ...rest } = list;
  const looks = lines.map(({ meta: _, text: __, ...line }) => [
    line,
    line.messageId === helperNotes.watchedId,
  ]);
  const structure = JSON.stringify([chatId, rest, looks]);
  if (lists.drawn.get(pane) !== structure) {
    lists.drawn.set(pane, structure);
    host.replaceChildren(...(list.hidden ? [] : [head(chatId, list), ...rowsOf(chatId, list)]));
  }
  for (const [index, row] of host.querySelectorAll(".agent-helper-line").entries()) {
    setText(row.querySelector(".agent-helper-line-text"), lines[index]!.text);
    setText(row.querySelector(".agent-helper-line-meta"), lines[index]!.meta);
  }
}

/** The clocks move, and a list goes some seconds after its last helper has ended. */
function keepTime(): void {
  everySecond(
    redrawTasks,
    paneSlots.panes.some((pane) => !pane.part("agentHelperList").hidden),
  );
}

const redrawTasks = () => redraw.topic(TASKS);

function head(chatId: string, { lines, summary, folded, settled }: HelperList): HTMLElement {
  const news = lines.filter(({ fresh }) => fresh).length;
  const toggle = h(
    "button",
    {
      type: "button",
      class: "agent-helper-list-toggle",
      "aria-expanded": String(!folded),
      "data-analytics-id": "helper_list_fold",
      click: () => choose(chatId, { folded: !folded }),
    },
    iconElement("chevron-right", 12),
    h("b", {}, "Subagents"),
    h("span", {}, summary),
    ...(folded ? lines.map(mark) : []),
    folded && news > 0 && h("span", { class: "t-badge t-badge--accent" }, `${news} new`),
  );
  const close = iconButton("x", "Close");
  close.ariaLabel = "Close the helper list";
  close.dataset.analyticsId = "helper_list_close";
  onPress(close, () => choose(chatId, { closed: lines.map(({ id }) => id) }));
  return h("div", { class: "agent-helper-list-head" }, toggle, settled && close);
}

function rowsOf(chatId: string, { lines, folded }: HelperList): HTMLElement[] {
  return folded ? [] : lines.map((line) => rowOf(chatId, line));
}

function rowOf(chatId: string, line: HelperLine): HTMLElement {
  const { id, messageId, name, state, fresh } = line;
  function open(): void {
    choose(chatId, { openedAt: { ...choicesFor(chatId).openedAt, [id]: Date.now() } });
    announce({ kind: "helper-asked", chatId, messageId });
  }
  return h(
    "button",
    {
      type: "button",
      class: "agent-helper-line",
      "data-state": state,
      "data-fresh": fresh,
      disabled: messageId === "",
      "aria-pressed": String(messageId === helperNotes.watchedId),
      "aria-description": fresh ? "New reply" : null,
      click: open,
      "data-tip": "Chat with this helper",
      "data-analytics-id": "helper_list_open",
    },
    mark(line),
    h("span", { class: "agent-helper-line-name", "data-tip": name }, name),
    h("span", { class: "agent-helper-line-text" }),
    h("span", { class: "agent-helper-line-meta" }),
    iconElement("chat", 14),
  );
}

function mark({ state }: HelperLine): Element {
  const icons = { running: null, done: "check", failed: "warning", stopped: "stop" } as const;
  const icon = icons[state];
  return icon ? iconElement(icon, 14, `is-${state}`) : spinnerElement("sm");
}

function choicesFor(chatId: string): HelperListChoices {
  const { folded, openedAt, closed } = fieldsOf(fieldsOf(readStoredJson(STORE_KEY))[chatId]);
  return {
    ...(typeof folded === "boolean" && { folded }),
    openedAt: fieldsOf(openedAt) as Record<string, number>,
    closed: listOf(closed).map(String),
  };
}

function choose(chatId: string, change: Partial<HelperListChoices>): void {
  const all = fieldsOf(readStoredJson(STORE_KEY));
  writeStoredJson(STORE_KEY, { ...all, [chatId]: { ...choicesFor(chatId), ...change } });
  redraw.topic(TASKS);
}
