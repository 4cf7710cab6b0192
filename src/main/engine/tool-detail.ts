/**
 * One line about what a tool call acted on, for every CLI: "what", or "what · summary". It is saved with the
 * tool's row, and the code that draws and searches rows splits it at that dot. So its form is fixed.
 */
import { homedir } from "node:os";
import { basename } from "node:path";
import { type Fields, fieldsOf, jsonOf, listOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import { holdsPath, movedPath, slashPath } from "../../common/rules/projects/folder-path.ts";
import { asChosen } from "../base/files/links.ts";
import type { HelperUsage } from "./agent-events.ts";

/** The folders by which paths are shortened. */
export interface Folders {
  cwd?: string;
  home?: string;
}

const DETAIL_MAX = 200;
const COMMAND_MAX = 8000;

/** What the CLIs call each value, in the order of preference. */
const NAMES = {
  file: [
    ...["AbsolutePath", "TargetFile", "file_path", "filePath", "filepath"],
    ...["path", "target_file", "file", "filename"],
  ],
  command: ["CommandLine", "command", "cmd"],
  folder: ["DirectoryPath", "SearchDirectory", "directory", "dir"],
  pattern: ["Pattern", "pattern", "glob"],
  query: ["Query", "query"],
  address: ["Url", "url"],
  code: ["code", "script"],
  summary: ["Instruction", "Description", "description", "toolSummary", "toolAction", "title"],
  firstLine: ["StartLine", "start_line", "startLine"],
  lastLine: ["EndLine", "end_line", "endLine"],
  anything: ["command", "file_path", "path", "pattern", "url"],
} as const;

/** These say no more than the tool's name. */
const GENERIC_SUMMARIES: ReadonlySet<string> = new Set(
  [
    ["viewing file", "view file", "viewing", "view", "file view"],
    ["editing file", "edit file", "editing", "edit", "file edit"],
    ["reading file", "read file", "reading", "read"],
    ["writing file", "write file", "writing", "write"],
    ["creating file", "create file", "creating", "create"],
    ["running command", "run command", "command"],
    ["listing directory", "list directory", "listing", "list", "analyzing directory", "directory analysis"],
    ["searching", "search", "searching the web", "search the web", "web search"],
    ["semantic search", "semantic searching"],
  ].flat(),
);

const RUN_WORDS = /^(run|check|running|checking|execute|executing)\s+/;
const EVALUATE_WORDS = /^(run|check|running|checking|execute|executing|eval|evaluate)\s+/;

export function toolDetail(given: unknown, folders: Folders = {}): string {
  if (!given) return "";
  const input = typeof given === "string" && /^\s*[[{]/.test(given) ? (parseJson(given) ?? given) : given;
  if (typeof input === "string") return shortenPath(input, folders).slice(0, DETAIL_MAX);
  const call = fieldsOf(input);
  const file = fileDetail(call, folders);
  if (file !== undefined) return file.slice(0, DETAIL_MAX);
  const command = commandDetail(call);
  if (command !== undefined)
    return command.length > COMMAND_MAX ? `${command.slice(0, COMMAND_MAX)}…` : command;
  return (lookupDetail(call, folders) ?? otherDetail(call) ?? toDoDetail(call) ?? jsonOf(input)).slice(
    0,
    DETAIL_MAX,
  );
}

export function shortenPath(given: unknown, { cwd = "", home = homedir() }: Folders = {}): string {
  if (typeof given !== "string") return "";
  const path = slashPath(asChosen(asChosen(given.trim(), cwd), home));
  return holdsPath(cwd, path) ? movedPath(path, cwd, "").slice(1) || "." : movedPath(path, home, "~");
}

/** The agent's own description of a call, unless it only repeats what the row says anyway. */
function cleanSummary(given: unknown, value: string, location = value): string {
  if (typeof given !== "string") return "";
  const summary = given.trim();
  const said = summary.toLowerCase();
  const name = basename(value).toLowerCase();
  const repeats = [
    value,
    location,
    name,
    ...["view", "viewing", "edit", "editing"].map((verb) => `${verb} ${name}`),
  ];
  return GENERIC_SUMMARIES.has(said) || repeats.some((text) => text.trim().toLowerCase() === said)
    ? ""
    : summary;
}

/** The figures that Claude writes under a subagent's answer; null when the text has none. */
export function readSubagentUsage(text: string): HelperUsage | null {
  const figure = (key: string) => Number(text.match(new RegExp(`${key}:\\s*(\\d+)`))?.[1] ?? 0);
  const usage = {
    tokens: figure("subagent_tokens"),
    tools: figure("tool_uses"),
    durationMs: figure("duration_ms"),
  };
  return usage.tokens || usage.tools || usage.durationMs ? usage : null;
}

/** An agent's list of things to do, in its words. */
function toDoDetail(call: Fields): string | undefined {
  const items = listOf(call.todos).map((item) => textOf(fieldsOf(item).content));
  return items.filter(Boolean).join("; ") || undefined;
}

function fileDetail(call: Fields, folders: Folders): string | undefined {
  const file = valueIn(call, "file");
  if (typeof file !== "string") return undefined;
  const first = textOf(valueIn(call, "firstLine"));
  const last = textOf(valueIn(call, "lastLine"));
  const lines = first && `:${first}${last && `-${last}`}`;
  return summarised(call, shortenPath(file, folders) + lines, file);
}

function commandDetail(call: Fields): string | undefined {
  const given = valueIn(call, "command");
  const command = Array.isArray(given) ? joinWords(given) : given;
  if (typeof command === "string") return runDetail(call, command.trim(), RUN_WORDS);
  const code = valueIn(call, "code");
  return typeof code === "string" ? runDetail(call, code.trim(), EVALUATE_WORDS) : undefined;
}

function runDetail(call: Fields, text: string, leadingWords: RegExp): string {
  const summary = textOf(valueIn(call, "summary")).trim().toLowerCase();
  return summary.replace(leadingWords, "") === text.toLowerCase() ? text : summarised(call, text);
}

function lookupDetail(call: Fields, folders: Folders): string | undefined {
  const within = (what: string, where: string) => [what, where].filter(Boolean).join(" in ");
  const folder = valueIn(call, "folder");
  const place = shortenPath(folder, folders);
  if (valueIn(call, "pattern")) {
    const pattern = textOf(valueIn(call, "pattern")).trim();
    return summarised(call, pattern && within(pattern, place === "." ? "" : place));
  }
  const query = textOf(valueIn(call, "query"));
  if (query || call.SearchPath) {
    return summarised(call, within(query && `"${query}"`, shortenPath(call.SearchPath, folders)));
  }
  if (typeof folder === "string") return summarised(call, place || ".", folder);
  const address = valueIn(call, "address");
  return address ? summarised(call, textOf(address).trim()) : undefined;
}

function otherDetail(call: Fields): string | undefined {
  const subagents = listOf(call.Subagents).map(fieldsOf);
  if (subagents.length > 0) {
    return subagents.map((agent) => textOf(agent.Role || agent.TypeName || agent.name || "agent")).join(", ");
  }
  if (call.Action && call.TaskId) return `${textOf(call.Action)} ${textOf(call.TaskId)}`;
  if (call.Recipient) return `to ${textOf(call.Recipient)}${call.Message ? `: ${textOf(call.Message)}` : ""}`;
  return cleanSummary(valueIn(call, "summary"), "") || textOf(valueIn(call, "anything")) || undefined;
}

function summarised(call: Fields, what: string, value = what): string {
  const summary = cleanSummary(valueIn(call, "summary"), value, what);
  return summary ? `${what} · ${summary}` : what;
}

function valueIn(call: Fields, value: keyof typeof NAMES): unknown {
  return NAMES[value].map((name) => call[name]).find(Boolean);
}

function joinWords(words: unknown[]): string {
  return words
    .map(textOf)
    .map((word) => (word.includes(" ") ? `"${word}"` : word))
    .join(" ");
}
