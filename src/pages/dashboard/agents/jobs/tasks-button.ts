/** The Tasks button in the bar. Its colour is the whole signal, and the list is read at its first press. */
import "./tasks-button.css";
import { fieldsOf, numberOf } from "../../../../common/rules/loose-json.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { readStoredJson, writeStoredJson } from "../../../shared/page-store.ts";
import { placeOnScreen } from "../model/chats/place-on-screen.ts";
import { element } from "../model/frame.ts";
import { tasksTab } from "../model/live/tasks-tab.ts";
import { ownState } from "../model/own-state.ts";
import { PREVIEW } from "../model/preview/column.ts";
import type { ViewPart } from "../model/view-part.ts";
import { refreshTasks, syncTaskPoll, TASKS, tasksOfPlace } from "./task-list.ts";
import { capsuleState, hasFailed } from "./task-rules.ts";

const SEEN_KEY = "tamsel.tasks.failuresSeenAt";
const SEEN_PLACES_KEPT = 100;

const panel = ownState(() => ({ code: null as typeof import("./tasks-panel.ts") | null }));

export const tasksButton: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "button",
      { id: "agentCrumbTasks", type: "button", class: "t-icon-btn t-icon-btn--sm", click: toggleTasks },
      iconElement("tasks"),
    ),
  ],
  // A dev server that the user starts belongs to no turn, so no other event tells of it.
  start: () => void window.zpAgent.onPreviewServerState(refreshTasks),
  load: refreshTasks,
  shown: refreshTasks,
  hears: {
    "turn-end": refreshTasks,
    "job-wait": refreshTasks,
    "job-running": refreshTasks,
    "background-wait": refreshTasks,
    message: ({ message }) => message?.kind === "agent" && refreshTasks(),
    "message-update": ({ message }) => message.kind === "agent" && refreshTasks(),
    "tasks-toggled": toggleTasks,
  },
  follows: [TASKS, PREVIEW, "lists"],
  draw() {
    syncTaskPoll();
    paintCapsule();
    if (tasksTab.isOnScreen()) panel.code?.paintPanel();
  },
};

async function toggleTasks(): Promise<void> {
  panel.code ??= await import("./tasks-panel.ts");
  await panel.code.toggleTab();
}

function paintCapsule(): void {
  const capsule = element("agentCrumbTasks")!;
  const { here } = tasksOfPlace();
  const isOpen = tasksTab.isOnScreen();
  const seen = here.some(hasFailed) ? fieldsOf(readStoredJson(SEEN_KEY)) : {};
  const place = (here.length > 0 && placeOnScreen()?.key) || "";
  let look = capsuleState(here, numberOf(seen[place]));
  if (look.tone === "failed" && isOpen) {
    const newest = Object.entries({ ...seen, [place]: Date.now() }).sort(
      ([, one], [, other]) => numberOf(other) - numberOf(one),
    );
    writeStoredJson(SEEN_KEY, Object.fromEntries(newest.slice(0, SEEN_PLACES_KEPT)));
    look = capsuleState(here, Number.POSITIVE_INFINITY);
  }
  describe(capsule, look.title);
  capsule.dataset.tone = look.tone;
  capsule.ariaExpanded = String(isOpen);
}
