/**
 * A meeting's summary as plain text. It is what gets copied and what the user edits, so that no line of the summary
 * needs controls of its own. "## " starts a section, "- " a point, an indented "- " a sub point, "- [ ] " an action
 * item, and " · Name" at the end of one names its owner.
 */
import type {
  ActionItem,
  InsightPoint,
  InsightSection,
  MeetingInsights,
} from "../../contract/records/meetings.ts";
import { fieldsOf, listOf, textOf } from "../loose-json.ts";

const ACTIONS_HEADING = "Action items";
const OWNER_SEPARATOR = " · ";

const HEADING = /^#{1,6}\s+(.*)$/;
const POINT = /^([ \t]*)[-*•]\s+(.*)$/;
const TASK_BOX = /^\[([ xX])\]\s*(.*)$/;
const MOST_OWNER_WORDS = 4;

/** What the text form can hold. */
export interface WrittenInsights {
  summary: string;
  sections: { title: string; bullets: Point[] }[];
  next_steps: ActionItem[];
  done: string[];
}

interface Point {
  text: string;
  children: string[];
}

/** A title, when given, becomes the first line. */
export function insightsToText(insights: MeetingInsights | null, { title = "" } = {}): string {
  const lines: string[] = [];
  const add = (...block: string[]) => block.length > 0 && lines.push(...block, "");
  const summary = plain(insights?.summary).trim();
  const steps = actionItems(insights);

  if (title.trim()) add(title);
  if (summary) add(summary);
  if (steps.length > 0)
    add(
      `## ${ACTIONS_HEADING}`,
      ...steps.map(
        ({ task, owner, done }) => `- [${done ? "x" : " "}] ${task}${owner ? OWNER_SEPARATOR + owner : ""}`,
      ),
    );
  for (const { title, bullets } of sectionsToWrite(insights))
    add(
      ...(title ? [`## ${title}`] : []),
      ...bullets.flatMap(({ text, children }) => [`- ${text}`, ...children.map((child) => `  - ${child}`)]),
    );
  return lines.join("\n").replace(/\n+$/, "");
}

/** Any text is taken, and read as the record that fits it best. */
export function insightsFromText(text: string): WrittenInsights {
  const summary: string[] = [];
  const sections: { title: string; bullets: Point[]; isActions: boolean }[] = [];
  const steps: ActionItem[] = [];
  const done: string[] = [];
  let point: Point | undefined;

  function addAction(box: string | undefined, words: string): void {
    const { task, owner } = splitOwner(words);
    point = undefined;
    if (!task) return;
    // A tick is found by its task's text, so both are written alike.
    const text = squashed(task);
    steps.push({ task: text, owner: owner || null });
    if (box && box !== " " && !done.includes(text)) done.push(text);
  }

  for (const line of plain(text)
    .split("\n")
    .map((line) => line.trimEnd())) {
    const section = sections.at(-1);
    if (!line) {
      if (!section) summary.push("");
      point = undefined;
      continue;
    }
    const heading = HEADING.exec(line.trim());
    if (heading) {
      const title = heading[1]!.trim();
      const isActions = title.toLowerCase() === ACTIONS_HEADING.toLowerCase();
      sections.push({ title, bullets: [], isActions });
      point = undefined;
      continue;
    }
    const marked = POINT.exec(line);
    const body = (marked ? marked[2]! : line).trim();
    const indent = marked ? marked[1]!.replaceAll("\t", "  ").length : line.length - line.trimStart().length;
    const box = TASK_BOX.exec(body);

    if (box || section?.isActions) addAction(box?.[1], box ? box[2]! : body);
    else if (!section) summary.push(body);
    else if (indent >= 2 && point) point.children.push(body);
    else {
      point = { text: body, children: [] };
      section.bullets.push(point);
    }
  }

  return {
    summary: summary.join("\n").trim(),
    sections: sections
      .filter(({ isActions }) => !isActions)
      .map(({ title, bullets }) => ({ title, bullets: bullets.filter(({ text }) => text) }))
      .filter(({ title, bullets }) => title || bullets.length > 0),
    next_steps: steps,
    done,
  };
}

export function isEmptyInsights(insights: WrittenInsights | null): boolean {
  if (!insights) return true;
  const { summary, sections, next_steps } = insights;
  return !summary.trim() && sections.length === 0 && next_steps.length === 0;
}

/** A summary's own sections, or the two fixed ones of an older meeting, under the titles given in `older`. */
export function insightSections(
  insights: MeetingInsights | null,
  older: { decisions: string; keyPoints: string },
): InsightSection[] {
  const own = listOf(insights?.sections) as InsightSection[];
  if (own.length > 0) return own;
  return [
    { title: older.decisions, bullets: listOf(insights?.decisions) as InsightPoint[] },
    { title: older.keyPoints, bullets: listOf(insights?.key_points) as InsightPoint[] },
  ].filter(({ bullets }) => bullets.length > 0);
}

export function pointOf(bullet: InsightPoint): Point {
  const { text, children } = fieldsOf(bullet);
  return {
    text: plain(typeof bullet === "string" ? bullet : text).trim(),
    children: listOf(children)
      .map((child) => plain(typeof child === "object" ? fieldsOf(child).text : child).trim())
      .filter(Boolean),
  };
}

export function actionOf(step: string | ActionItem): { task: string; owner: string } {
  const { task, owner } = fieldsOf(step);
  return { task: plain(typeof step === "string" ? step : task).trim(), owner: plain(owner).trim() };
}

function sectionsToWrite(insights: MeetingInsights | null) {
  return insightSections(insights, { decisions: "Key decisions", keyPoints: "Key points" })
    .map(({ title, bullets }) => ({
      title: plain(title).trim(),
      bullets: listOf(bullets)
        .map((bullet) => pointOf(bullet as InsightPoint))
        .filter(({ text }) => text),
    }))
    .filter(({ title, bullets }) => title || bullets.length > 0);
}

function actionItems(insights: MeetingInsights | null) {
  const ticked = new Set(listOf(insights?.done).map(squashed));
  return (listOf(insights?.next_steps) as (string | ActionItem)[])
    .map(actionOf)
    .filter(({ task }) => task)
    .map((item) => ({ ...item, done: ticked.has(squashed(item.task)) }));
}

/** Only the last separator counts, so an earlier one stays in the task. */
function splitOwner(text: string): { task: string; owner: string } {
  const at = text.lastIndexOf(OWNER_SEPARATOR);
  const owner = at > 0 ? text.slice(at + OWNER_SEPARATOR.length).trim() : "";
  return owner && owner.split(/\s+/).length <= MOST_OWNER_WORDS
    ? { task: text.slice(0, at).trim(), owner }
    : { task: text.trim(), owner: "" };
}

function plain(value: unknown): string {
  return textOf(value).replaceAll("\r", "");
}

function squashed(value: unknown): string {
  return plain(value).split(/\s+/).filter(Boolean).join(" ");
}
