/** Which rows a "/word" in the message box offers, and in which order. */
import type { AgentCli, Skill } from "../../contract/records/clis.ts";

const MAX_ROWS = 8;

export interface SlashWord {
  /** The slash. */
  start: number;
  end: number;
  query: string;
}

export interface Offer extends Skill {
  /** Only the composer's own commands have one. */
  group?: "Modes" | "Commands";
}

export interface Match<Row> {
  row: Row;
  /** The letters of the name that matched. */
  marks: number[];
}

export interface Ranking<Row> {
  total: number;
  groups: { label: string; matches: Match<Row>[] }[];
}

interface Taste {
  /** The last picked first. */
  recent: readonly string[];
  cli: AgentCli | "";
}

/** A word with a second slash is a path. */
export function slashWordAt(text: string, caret: number): SlashWord | undefined {
  let start = caret;
  while (/\S/.test(text[start - 1] ?? "")) start--;
  if (start === caret || text[start] !== "/") return undefined;
  const query = /^\S*/.exec(text.slice(start + 1))![0];
  return query.includes("/") ? undefined : { start, end: start + 1 + query.length, query };
}

export function rank<Row extends Offer>(rows: readonly Row[], query: string, taste: Taste): Ranking<Row> {
  if (!query) return { total: rows.length, groups: firstRows(rows, taste) };
  const matches = rows
    .flatMap((row) => score(row, query.toLowerCase(), taste) ?? [])
    .sort((one, other) => other.score - one.score || one.row.name.localeCompare(other.row.name));
  const groups = matches.length > 0 ? [{ label: "", matches: matches.slice(0, MAX_ROWS) }] : [];
  return { total: matches.length, groups };
}

export function score<Row extends Offer>(row: Row, query: string, { recent, cli }: Taste) {
  const fit = fitOf(row, query);
  if (!fit) return undefined;
  const place = recent.indexOf(row.name);
  const bonus = (place < 0 ? 0 : 40 - place) + (isOwn(row, cli) ? 10 : 0);
  return { row, marks: fit.marks, score: fit.base + bonus - row.name.length / 100 };
}

function firstRows<Row extends Offer>(rows: readonly Row[], { recent, cli }: Taste): Ranking<Row>["groups"] {
  const skills = rows
    .filter(({ group }) => !group)
    .sort(
      (one, other) =>
        Number(isOwn(other, cli)) - Number(isOwn(one, cli)) || one.name.localeCompare(other.name),
    );
  const picked = recent.flatMap((name) => rows.find((row) => row.name === name) ?? []);
  const shown = [...new Set([...picked, ...rows.filter(({ group }) => group), ...skills])].slice(0, MAX_ROWS);
  const groups = Map.groupBy(shown, (row) => (picked.includes(row) ? "Recent" : (row.group ?? "Skills")));
  return [...groups].map(([label, members]) => ({
    label,
    matches: members.map((row) => ({ row, marks: [] })),
  }));
}

function fitOf(row: Offer, query: string): { base: number; marks: number[] } | undefined {
  const name = row.name.toLowerCase();
  const ownAt = name.indexOf(":") + 1;
  const from = (at: number, base: number) => ({ base, marks: Array.from(query, (_, step) => at + step) });
  if (name === query) return from(0, 1000);
  if (name.slice(ownAt) === query) return from(ownAt, 1000);
  if (name.startsWith(query)) return from(0, 800);
  if (name.startsWith(query, ownAt)) return from(ownAt, 780);
  const joint = [...name.matchAll(/[-:_.]/g)].find(({ index }) => name.startsWith(query, index + 1));
  if (joint) return from(joint.index + 1, 600);
  if (name.includes(query)) return from(name.indexOf(query), 400);

  const marks: number[] = [];
  for (const letter of query) marks.push(name.indexOf(letter, (marks.at(-1) ?? -1) + 1));
  if (!marks.includes(-1)) return { base: 200 - (marks.at(-1)! - marks[0]!), marks };
  return query.length >= 3 && row.description.toLowerCase().includes(query)
    ? { base: 100, marks: [] }
    : undefined;
}

function isOwn({ sources }: Offer, cli: Taste["cli"]): boolean {
  return sources.some((source) => source === cli);
}
