/** A page as an agent reads it: a line for each thing that a person would notice, and a ref on what they could use. */
import { textOf } from "../../../common/rules/loose-json.ts";
import { clip, quoted } from "./clip.ts";

/** A node of the browser's accessibility tree. */
export interface AxNode {
  nodeId: string;
  ignored?: boolean;
  role?: { value?: unknown };
  name?: { value?: unknown };
  value?: { value?: unknown };
  properties?: { name: string; value: { value?: unknown } }[];
  childIds?: string[];
  backendDOMNodeId?: number;
}

/** A frame's own tree, and what stands before its refs: nothing for a frame of the page's own site. */
export interface FrameTree {
  nodes: AxNode[];
  prefix: string;
}

export interface OutlineOptions {
  /** Links show their addresses, which are a third of a large page's outline. */
  urls?: boolean;
  /** The page's frames, by the backend node id of their element. */
  frames?: ReadonlyMap<number | undefined, FrameTree>;
}

export const MAX_OUTLINE_LINES = 600;
const MAX_OPTIONS = 30;

/** They get a ref even when they can't take the focus. */
const ACTION_ROLES = new Set(
  "button link textbox searchbox checkbox radio combobox listbox option menuitem menuitemcheckbox menuitemradio tab switch slider spinbutton treeitem textarea ComboBoxSelect PopUpButton ToggleButton DisclosureTriangle".split(
    " ",
  ),
);
/** Without a name they add nothing. */
const PLAIN_ROLES = new Set(
  "generic none presentation LayoutTable LayoutTableRow LayoutTableCell paragraph Section div span group LineBreak Pre".split(
    " ",
  ),
);
/** What lies in them is the browser's own editor. */
const FIELD_ROLES = new Set(["textbox", "searchbox", "textarea", "spinbutton"]);
const STATES = ["checked", "pressed", "selected", "expanded", "disabled", "required", "focused", "invalid"];

/** With `max` lines it is cut, and a further line says so. */
export function outlineLines(
  nodes: AxNode[],
  max = MAX_OUTLINE_LINES,
  { urls = true, frames = new Map() }: OutlineOptions = {},
): string[] {
  const lines: string[] = [];
  for (const line of linesOfTree({ nodes, prefix: "" }, 0, { urls, frames })) {
    if (lines.length === max)
      return [...lines, `(outline cut at ${max} lines; use a find step to search the rest)`];
    lines.push(line);
  }
  return lines;
}

function* linesOfTree(
  { nodes, prefix }: FrameTree,
  treeDepth: number,
  { urls, frames }: Required<OutlineOptions>,
): Generator<string> {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const inner = new Set(nodes.flatMap(({ childIds = [] }) => childIds));

  function* walk(node: AxNode, depth: number, parentName: string): Generator<string> {
    const role = textOf(node.role?.value);
    const name = textOf(node.name?.value).trim();
    const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);
    const line = (...words: string[]) => `${"  ".repeat(depth)}- ${words.filter(Boolean).join(" ")}`;
    function* each(childDepth: number, childParentName: string): Generator<string> {
      for (const child of children) yield* walk(child, childDepth, childParentName);
    }

    if (role === "InlineTextBox") return;
    if (role === "Iframe") {
      const frame = frames.get(node.backendDOMNodeId);
      yield line("iframe", name && quoted(name), frame ? "" : "(not read)");
      if (frame) yield* linesOfTree(frame, depth + 1, { urls, frames: new Map() });
      return;
    }
    if (node.ignored || role === "RootWebArea" || role === "WebArea") return yield* each(depth, parentName);
    if (role === "StaticText") {
      if (name && !parentName.includes(name)) yield line("text", quoted(name));
      return;
    }
    const properties = new Map(node.properties?.map((property) => [property.name, property.value.value]));
    const isActionable =
      node.backendDOMNodeId !== undefined &&
      (ACTION_ROLES.has(role) ||
        properties.get("focusable") === true ||
        /^(?:plain|rich)text$/.test(textOf(properties.get("editable"))));
    // The control in a label has the label's text as its name.
    if (role === "LabelText") {
      const names = children.map((child) => textOf(child.name?.value));
      return yield* each(depth, [parentName, ...names].join(" "));
    }
    if (role === "MenuListPopup") {
      const names = children.map((child) => clip(textOf(child.name?.value), 40)).filter(Boolean);
      const more = names.length > MAX_OPTIONS ? ` | (${names.length - MAX_OPTIONS} more)` : "";
      if (names.length > 0) yield line("options:", names.slice(0, MAX_OPTIONS).join(" | ") + more);
      return;
    }
    if (PLAIN_ROLES.has(role) && !name && !isActionable) return yield* each(depth, parentName);

    const value = textOf(node.value?.value);
    const level = properties.get("level");
    const url = urls && role === "link" ? textOf(properties.get("url")) : "";
    yield line(
      role || "node",
      name && quoted(name),
      value && value !== name ? `value=${quoted(value)}` : "",
      level ? `level=${level}` : "",
      ...STATES.map((state) => stateWord(state, properties.get(state))),
      url && `url=${clip(url, 80)}`,
      isActionable ? `[ref=${prefix}e${node.backendDOMNodeId}]` : "",
    );
    if (!FIELD_ROLES.has(role)) yield* each(depth + 1, name || parentName);
  }

  for (const node of nodes) if (!inner.has(node.nodeId)) yield* walk(node, treeDepth, "");
}

function stateWord(state: string, value: unknown): string {
  if (value === "mixed") return `${state}=mixed`;
  return value === true || value === "true" ? state : "";
}
