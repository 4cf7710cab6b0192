/** What a chat's own rows say that it made. */
import { existsSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative } from "node:path";
import { setImmediate } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import type { ArtifactItem } from "../../../common/contract/records/outputs.ts";
import { sanitizeText } from "../../../common/rules/answers/agent-output.ts";
import { fenceAfter } from "../../../common/rules/answers/code-fences.ts";
import { isTableStart, tableCells } from "../../../common/rules/answers/table-cells.ts";
import { headingText, shortened, withoutMarks } from "../../../common/rules/chats/answer-lines.ts";
import { writtenPaths } from "../../../common/rules/chats/edited-paths.ts";
import { isFields, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { pathSpellings } from "../../../common/rules/projects/path-spellings.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { mayLookUp } from "../../base/files/network-paths.ts";
import { attempt } from "../../base/thrown.ts";
import { isInside } from "../../projects/index.ts";
import { absolutePath } from "../changes/repositories.ts";
import { kindOf } from "./kinds.ts";

/** A file's time is written a moment after the rows of its turn are stamped. */
const WINDOW_SLACK_MS = 5000;
const MAX_PATH_CHARS = 1024;
/** Reading this much of a chat's text takes a few milliseconds. */
const PIECE_CHARS = 20_000;
const MAX_NAME_CHARS = 120;
const MAX_TABLE_TITLE_CHARS = 80;
const MIN_TABLE_ROWS = 3;
/** A table without a heading counts only from so many rows on. */
const BARE_TABLE_ROWS = 5;
const LINK_TARGETS = [/\]\( *<([^>\n]{1,1024})> *\)/g, /\]\( *([^\s)<][^\s)]{0,1024}) *\)/g, /`([^`\n]+)`/g];
const CHART_LABELS = new Map(
  Object.entries({
    bar: "Bar",
    line: "Line",
    area: "Area",
    pie: "Pie",
    doughnut: "Donut",
    scatter: "Scatter",
  }),
);

export interface TurnWindow {
  from: number;
  to: number;
}

export interface NamedFile {
  path: string;
  /** The id of the user message that led to it. */
  userId: string;
  created: boolean;
}

type Drawn = Pick<Extract<ArtifactItem, { kind: "chart" | "table" }>, "kind" | "name" | "type" | "source">;

export async function chatSources({ messages, cwd, savedAnswers = [] }: ChatRecord, home: string) {
  const written: NamedFile[] = [];
  const linked: NamedFile[] = [];
  const inChat: ArtifactItem[] = [];
  const seen = { chart: new Set<string>(), table: new Set<string>() };
  let userId = "";
  for await (const message of inPieces(messages)) {
    if (message.role === "user") userId = message.id;
    else if (message.kind === "tool") {
      for (const path of writtenPaths(message)) {
        const created =
          message.edit?.files.some((file) => file.path === path && file.kind === "add") ?? false;
        written.push({ path: resolvePath(path, cwd, home), userId, created });
      }
      // A progress note names what the agent is looking at, and not what it made.
    } else if (message.kind === "text" && message.phase !== "commentary") {
      const { lines, charts } = splitFences(sanitizeText(message.text));
      for (const target of linkTargets(lines.join("\n"))) {
        const path = firstOnDisk(spellingsOf(target, cwd, home));
        if (path) linked.push({ path, userId, created: false });
      }
      for (const drawn of [...charts.flatMap(chartOf), ...tablesIn(lines)]) {
        const { kind, source } = drawn;
        const number = seen[kind].size;
        if (seen[kind].add(source.replaceAll(/\s/g, "")).size === number) continue;
        const group = kind === "chart" ? "images" : "sheets";
        const { id: messageId, at } = message;
        inChat.push({
          ...drawn,
          id: `${kind}:${messageId}:${number}`,
          group,
          icon: kind,
          at,
          messageId,
          userId,
        });
      }
    }
  }
  for (const answer of savedAnswers.filter(({ text }) => text)) {
    const { id, title, text, model, savedAt, at } = answer;
    inChat.push({
      ...({ id: `answer:${id}`, kind: "answer", group: "answers", icon: "answer" } as const),
      name: title.slice(0, MAX_NAME_CHARS) || "Saved answer",
      type: model ? `Saved answer, ${model}` : "Saved answer",
      at: savedAt || at,
      savedAt,
      source: text,
      messageId: id,
      userId: answer.userId,
    });
  }
  return { written: written.filter(({ path }) => path), linked, inChat };
}

/** Pauses now and then: going through a long chat takes a second, and running turns must not wait for it. */
export async function* inPieces(messages: ChatMessage[]): AsyncGenerator<ChatMessage, void> {
  let read = 0;
  for (const message of messages) {
    read += message.text.length;
    if (read > PIECE_CHARS) {
      read = 0;
      await setImmediate();
    }
    yield message;
  }
}

/** The documents that a text links or names in code, as it writes them. */
export function linkTargets(text: string): string[] {
  const targets = LINK_TARGETS.flatMap((form) =>
    [...text.matchAll(form)].map(([, target = ""]) => target.trim()),
  );
  return [...new Set(targets)].filter(kindOf);
}

/** The files that a target may mean. */
export function spellingsOf(target: string, cwd: string, home: string): string[] {
  return pathSpellings(target).map((form) => resolvePath(form, cwd, home));
}

/** Of a path's spellings, the first that is on disk counts. */
export function firstOnDisk(spellings: string[]): string {
  return (spellings.length > 1 && spellings.find((path) => existsSync(path))) || spellings[0] || "";
}

/** From each message of the user's to the end of its answer. A turn that still runs reaches to now. */
export function turnWindows(messages: ChatMessage[], now: number): TurnWindow[] {
  const windows: TurnWindow[] = [];
  let open: TurnWindow | undefined;
  for (const { role, kind, at } of messages) {
    if (open) open.to = Math.max(open.to, at);
    if (role === "user") {
      open = { from: at, to: at };
      windows.push(open);
    } else if (kind === "meta") open = undefined;
  }
  if (open) open.to = now;
  return windows.filter(({ from }) => from > 0);
}

export function inWindows(time: number, windows: TurnWindow[]): boolean {
  return (
    time > 0 && windows.some(({ from, to }) => time >= from - WINDOW_SLACK_MS && time <= to + WINDOW_SLACK_MS)
  );
}

/** Empty for what is no path on this computer. */
export function resolvePath(text: string, cwd: string, home: string): string {
  const path = text.trim();
  if (!path || path.length > MAX_PATH_CHARS || /[\n\r\0]/.test(path)) return "";
  if (!/^[a-z][a-z\d+.-]*:\/\//i.test(path))
    return cwd || isAbsolute(path) || path.startsWith("~/")
      ? throughFolder(absolutePath(path, cwd, home), cwd)
      : "";
  return attempt(() => throughFolder(fileURLToPath(path), cwd)) ?? "";
}

/** A chat's folder may lie behind a link, and an agent names its files by either way. One file needs one path. */
function throughFolder(path: string, cwd: string): string {
  if (!mayLookUp(path) || !mayLookUp(cwd)) return "";
  if (!cwd || isInside(path, cwd)) return path;
  const [folder, realCwd] = [realPathIfMade(dirname(path)), realPathIfMade(cwd)];
  return isInside(folder, realCwd) ? join(cwd, relative(realCwd, folder), basename(path)) : path;
}

/** The text's lines with those of fences emptied, and the bodies of the chart fences that are closed. */
function splitFences(text: string): { lines: string[]; charts: string[] } {
  const charts: string[] = [];
  let fence = "";
  let chart: string[] | undefined;
  const lines = text.split("\n").map((line) => {
    const before = fence;
    fence = fenceAfter(fence, line);
    if (!before && fence) chart = /^ {0,3}`{3,} *chart\s*$/i.test(line) ? [] : undefined;
    else if (fence) chart?.push(line);
    else if (before && chart) charts.push(chart.join("\n").trim());
    return before || fence ? "" : line;
  });
  return { lines, charts };
}

function chartOf(source: string): Drawn[] {
  const chart = parseJson(source);
  if (!isFields(chart)) return [];
  const shape = CHART_LABELS.get(textOf(chart.type).toLowerCase() || "bar");
  const label = shape ? `${shape} chart` : "Chart";
  const title = typeof chart.title === "string" ? chart.title.trim().slice(0, MAX_NAME_CHARS) : "";
  return [{ kind: "chart", name: title || label, type: `${label} in an answer`, source }];
}

/** The nearest heading among the last three lines above that aren't blank. */
function headingAbove(lines: string[], at: number): string {
  for (let above = at - 1, left = 3; above >= 0 && left > 0; above--) {
    const heading = headingText(lines[above]!);
    if (heading) return heading;
    if (lines[above]!.trim()) left--;
  }
  return "";
}

function tablesIn(lines: string[]): Drawn[] {
  const tables: Drawn[] = [];
  for (let at = 0; at < lines.length; at++) {
    if (!isTableStart(lines, at) || tableCells(lines[at + 1]!).length < 2) continue;
    let end = at + 2;
    while (lines[end]?.includes("|") && !/^ {0,3}[#>]/.test(lines[end]!)) end++;
    const rows = end - at - 2;
    const heading = headingAbove(lines, at);
    const title = heading || tableCells(lines[at]!).map(withoutMarks).filter(Boolean).join(", ") || "Table";
    if (rows >= (heading ? MIN_TABLE_ROWS : BARE_TABLE_ROWS)) {
      const name = shortened(title, MAX_TABLE_TITLE_CHARS);
      const source = lines.slice(at, end).join("\n");
      tables.push({ kind: "table", name, type: `Table in an answer, ${rows} rows`, source });
    }
    at = end - 1;
  }
  return tables;
}
