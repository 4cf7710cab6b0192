/**
 * What a "diagram" fence may hold. One fault anywhere and it is no diagram: half a picture would say something false.
 */
import { parseJson } from "../loose-json.ts";

const MAX_NODES = 40;
const MAX_EDGES = 80;
const MAX_TABLES = 30;
const MAX_LINKS = 60;
const MAX_FIELDS = 40;

const STEP_KINDS = ["step", "start", "question", "good", "bad"] as const;
const FIELD_KEYS = ["PK", "FK", "UK"] as const;

/** The end that is drawn at a link's first table, and at its second. */
export const LINK_ENDS = {
  "one-to-one": ["one", "one"],
  "one-to-many": ["one", "many"],
  "many-to-one": ["many", "one"],
  "many-to-many": ["many", "many"],
} as const;

export type Direction = "down" | "right";
export type StepKind = (typeof STEP_KINDS)[number];
export type FieldKey = (typeof FIELD_KEYS)[number];

export interface Step {
  id: string;
  title: string;
  sub: string;
  kind: StepKind;
}

export interface Arrow {
  from: string;
  to: string;
  label: string;
  dashed: boolean;
}

export interface Table {
  id: string;
  title: string;
  fields: { name: string; type: string; keys: FieldKey[] }[];
}

export interface FlowDiagramSpec {
  title: string;
  direction: Direction;
  nodes: Step[];
  edges: Arrow[];
}

export interface EntityDiagramSpec {
  type: "er";
  title: string;
  direction: Direction;
  tables: Table[];
  links: (Arrow & { ends: keyof typeof LINK_ENDS })[];
}

export type DiagramSpec = FlowDiagramSpec | EntityDiagramSpec;

type Written = Record<string, unknown>;

class NotADiagram extends Error {}

export function parseDiagramSpec(source: string): DiagramSpec | null {
  try {
    const written = record(parseJson(source));
    if (written.type === "er") return readEntities(written);
    return written.type === undefined || written.type === "flow" ? readFlow(written) : null;
  } catch (error) {
    if (error instanceof NotADiagram) return null;
    throw error;
  }
}

/** The drawing in words, for whoever can't see it. */
export function describe(spec: DiagramSpec): string {
  const sentences = "tables" in spec ? describeEntities(spec) : describeFlow(spec);
  return [spec.title, ...sentences].flatMap((sentence) => (sentence ? `${sentence}.` : [])).join(" ");
}

/** An id that is the same for the same text. It has only letters and digits, so that it can begin an element's id. */
export function diagramId(source: string): string {
  let hash = 5381;
  for (let at = 0; at < source.length; at++) hash = (Math.imul(hash, 33) ^ source.charCodeAt(at)) >>> 0;
  return `tdg${hash.toString(36)}`;
}

function readFlow(written: Written): FlowDiagramSpec {
  const nodes = records(written.nodes, MAX_NODES).map((node) => ({
    id: shortText(node.id, 60),
    title: shortText(node.title, 80),
    sub: optionalText(node.sub, 120),
    kind: STEP_KINDS.find((kind) => kind === node.kind) ?? "step",
  }));
  const ids = idsOf(nodes);
  const edges = records(written.edges, MAX_EDGES).map((edge) => readArrow(edge, ids));
  return {
    title: titleOf(written),
    direction: written.direction === "right" ? "right" : "down",
    nodes,
    edges,
  };
}

function readEntities(written: Written): EntityDiagramSpec {
  const tables = records(written.tables, MAX_TABLES).map((table) => ({
    id: shortText(table.id, 60),
    title: optionalText(table.title, 60) || shortText(table.id, 60),
    fields: records(table.fields, MAX_FIELDS).map((field) => ({
      name: shortText(field.name, 48),
      type: optionalText(field.type, 32),
      keys: keysOf(field.key),
    })),
  }));
  const ids = idsOf(tables);
  const links = records(written.links, MAX_LINKS).map((link) => ({
    ...readArrow(link, ids),
    ends: endsOf(link.ends),
  }));
  const direction = written.direction === "down" ? "down" : "right";
  return { type: "er", title: titleOf(written), direction, tables, links };
}

function readArrow({ from, to, label, dashed }: Written, ids: Set<string>): Arrow {
  const end = (id: unknown) => (typeof id === "string" && ids.has(id) ? id : refuse());
  return { from: end(from), to: end(to), label: optionalText(label, 40), dashed: dashed === true };
}

function keysOf(key: unknown): FieldKey[] {
  const pieces: unknown[] = typeof key === "string" ? key.split(/[\s,]+/) : Array.isArray(key) ? key : [];
  const named = pieces.flatMap((piece) =>
    FIELD_KEYS.filter((known) => typeof piece === "string" && known === piece.toUpperCase()),
  );
  return [...new Set(named)];
}

function endsOf(ends: unknown): keyof typeof LINK_ENDS {
  if ((ends ?? "") === "") return "one-to-many";
  return typeof ends === "string" && Object.hasOwn(LINK_ENDS, ends)
    ? (ends as keyof typeof LINK_ENDS)
    : refuse();
}

function titleOf({ title }: Written): string {
  return title === null ? refuse() : optionalText(title, 80);
}

function idsOf(boxes: { id: string }[]): Set<string> {
  const ids = new Set(boxes.map(({ id }) => id));
  return ids.size > 0 && ids.size === boxes.length ? ids : refuse();
}

function records(list: unknown, most: number): Written[] {
  if (list === undefined) return [];
  return Array.isArray(list) && list.length <= most ? list.map(record) : refuse();
}

function record(value: unknown): Written {
  return value && typeof value === "object" && !Array.isArray(value) ? (value as Written) : refuse();
}

function shortText(value: unknown, limit: number): string {
  const text = typeof value === "string" ? value.trim() : "";
  return text && text.length <= limit ? text : refuse();
}

function optionalText(value: unknown, limit: number): string {
  return (value ?? "") === "" ? "" : shortText(value, limit);
}

function refuse(): never {
  throw new NotADiagram();
}

function describeFlow({ nodes, edges }: FlowDiagramSpec): string[] {
  const title = (id: string) => nodes.find((node) => node.id === id)!.title;
  const steps = nodes.map((node) => withAside(node.title, node.sub));
  const arrows = edges.map(({ from, to, label }) => withAside(`${title(from)} to ${title(to)}`, label));
  return [listed("Steps", steps), listed("Arrows", arrows)];
}

function describeEntities({ tables, links }: EntityDiagramSpec): string[] {
  const title = (id: string) => tables.find((table) => table.id === id)!.title;
  const named = tables.map((table) => {
    const fields = table.fields.map(({ name, type, keys }) =>
      [name, type, ...keys].filter(Boolean).join(" "),
    );
    return withAside(table.title, fields.join(", "));
  });
  const linked = links.map(({ from, to, ends, label }) =>
    withAside(`${LINK_ENDS[ends][0]} ${title(from)} to ${LINK_ENDS[ends][1]} ${title(to)}`, label),
  );
  return [listed("Tables", named), listed("Links", linked)];
}

function listed(heading: string, members: string[]): string {
  return members.length ? `${heading}: ${members.join("; ")}` : "";
}

function withAside(text: string, aside: string): string {
  return aside ? `${text} (${aside})` : text;
}
