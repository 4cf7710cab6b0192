/** Today's and the week's use of agents, over the projects of the Agents view. */

import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { h, setText } from "../../design/elements.ts";
import { readStored } from "../../shared/page-store.ts";

const PROJECTS_KEY = "tamsel_agent_spaces";
const LABELS = ["tokens today", "turns today", "tokens / 7 days"];
const compact = new Intl.NumberFormat("en", { notation: "compact", maximumFractionDigits: 1 });

export function buildUsageStrip(): { element: HTMLElement; refresh(): void } {
  const figures = LABELS.map(() => h("b", {}, "..."));
  const strip = h(
    "div",
    { class: "menubar-figures" },
    ...figures.map((figure, at) => h("div", {}, figure, LABELS[at])),
  );
  const note = h(
    "p",
    { class: "menubar-note", role: "status", hidden: true },
    "Could not read agent usage. Reopen to retry.",
  );
  const element = h("section", { "aria-label": "Agent usage" }, strip, note);
  let isWantedAgain = false;

  async function refresh(): Promise<void> {
    isWantedAgain = element.ariaBusy === "true";
    if (isWantedAgain) return;
    element.ariaBusy = "true";
    const counts = await readCounts().catch(() => null);
    figures.forEach((figure, at) => {
      const count = counts?.[at];
      setText(figure, count === undefined ? "-" : compact.format(count));
      figure.title = count?.toLocaleString("en") ?? "Agent usage unavailable";
    });
    note.hidden = counts !== null;
    element.ariaBusy = "false";
    if (isWantedAgain) void refresh();
  }

  // A hidden popover reads when it is opened again.
  const refreshWhenSeen = () => void (document.hidden || refresh());
  window.zpMenu.onUsageChanged(refreshWhenSeen);
  window.addEventListener(
    "storage",
    ({ key }) => (key === null || key === PROJECTS_KEY) && refreshWhenSeen(),
  );
  return { element, refresh };
}

async function readCounts(): Promise<number[] | null> {
  const projects: unknown = JSON.parse(readStored(PROJECTS_KEY) ?? "[]");
  if (!Array.isArray(projects)) return null;
  const repoPaths = projects.map((project) => textOf(fieldsOf(project).path)).filter(Boolean);
  const answer = await window.zpMenu.usageSummary({ repoPaths });
  const today = answer.ok && answer.summary.daily.at(-1);
  if (!today) return null;
  const counts = [today.tokens, today.turns, answer.summary.week.tokens];
  return counts.every((count) => Number.isFinite(count) && count >= 0) ? counts : null;
}
