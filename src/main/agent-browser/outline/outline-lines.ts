/** A page as an agent reads it: a line for each thing that a person would notice, and a ref on what they could use. */
import { textOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { clip, quoted } from "./clip.ts";

export interface OutlineLine {
  text: string;
  /** Whether the line belongs to an open dialog, which the user sees first wherever it stands in the page. */
  isInFront: boolean;
}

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
  /** How a name or a text is shown: cut short, unless something else is asked for. */
  quote?: (text: string) => string;
}

export const MAX_OUTLINE_LINES = 600;
const MAX_OPTIONS = 30;

/** Elements with these roles get a ref even when they can't take the focus. */
const ACTION_ROLES = new Set(
  "button link textbox searchbox checkbox radio combobox listbox option menuitem menuitemcheckbox menuitemradio tab switch slider spinbutton treeitem textarea ComboBoxSelect PopUpButton ToggleButton DisclosureTriangle".split(
    " ",
  ),
);
/** Elements with these roles get a line only if they have a name or can be used. */
const PLAIN_ROLES = new Set(
  "generic none presentation LayoutTable LayoutTableRow LayoutTableCell paragraph Section div span group LineBreak Pre".split(
    " ",
  ),
);
/** What lies inside these elements is the browser's own editor, and is left out. */
const FIELD_ROLES = new Set(["textbox", "searchbox", "textarea", "spinbutton"]);
/** The roles that can take their name from a label. */
const LABELLED =
  /^(?:textbox|searchbox|textarea|checkbox|radio|switch|combobox|ComboBoxSelect|listbox|spinbutton|slider|ColorWell|Date\w*|InputTime)$/;
const DIALOG_ROLES = new Set(["dialog", "alertdialog"]);
const STATES = ["checked", "pressed", "selected", "expanded", "disabled", "required", "focused", "invalid"];

/** The first `max` lines. A cut outline begins with the open dialog, and a further line says so. */
export function cutOutline(lines: OutlineLine[], max: number): string[] {
  if (lines.length <= max) return lines.map(({ text }) => text);
  return [...firstLines(lines, max), `(outline cut at ${max} lines; use a find step to search the rest)`];
}

export function firstLines(lines: OutlineLine[], count: number): string[] {
  const inOrder =
    lines.length > count
      ? [...lines.filter(({ isInFront }) => isInFront), ...lines.filter(({ isInFront }) => !isInFront)]
      : lines;
  return inOrder.slice(0, count).map(({ text }) => text);
}

export function wholeOutline(
  nodes: AxNode[],
  { urls = true, frames = new Map(), quote = quoted }: OutlineOptions = {},
): OutlineLine[] {
  return [...linesOfTree({ nodes, prefix: "" }, 0, { urls, frames, quote })];
}

function* linesOfTree(
  { nodes, prefix }: FrameTree,
  treeDepth: number,
  options: Required<OutlineOptions>,
  frameName = "",
): Generator<OutlineLine> {
  const { urls, frames, quote } = options;
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const inner = new Set(nodes.flatMap(({ childIds = [] }) => childIds));
  const fieldNames = nodes
    .filter(({ ignored, role }) => !ignored && LABELLED.test(textOf(role?.value)))
    .map(({ name }) => oneLine(textOf(name?.value)));
  let openDialogs = 0;

  function* walk(node: AxNode, depth: number, parentName: string): Generator<OutlineLine> {
    const role = textOf(node.role?.value);
    const name = textOf(node.name?.value).trim();
    const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);
    const line = (...words: string[]): OutlineLine => ({
      text: `${"  ".repeat(depth)}- ${words.filter(Boolean).join(" ")}`,
      isInFront: openDialogs > 0,
    });
    function* each(childDepth: number, childParentName: string): Generator<OutlineLine> {
      for (const child of children) yield* walk(child, childDepth, childParentName);
    }

    if (role === "InlineTextBox") return;
    if (role === "Iframe") {
      const frame = frames.get(node.backendDOMNodeId);
      yield line("iframe", name && quote(name), frame ? "" : "(not read)");
      if (frame) yield* linesOfTree(frame, depth + 1, { ...options, frames: new Map() }, name);
      return;
    }
    if (node.ignored || role === "RootWebArea" || role === "WebArea") return yield* each(depth, parentName);
    if (role === "StaticText") {
      if (name && !parentName.includes(name)) yield line("text", quote(name));
      return;
    }
    const properties = new Map(node.properties?.map((property) => [property.name, property.value.value]));
    const isActionable =
      node.backendDOMNodeId !== undefined &&
      (ACTION_ROLES.has(role) ||
        properties.get("focusable") === true ||
        /^(?:plain|rich)text$/.test(textOf(properties.get("editable"))));
    // A label gets a line only when its control is hidden, and so the label is what the user clicks.
    // Otherwise the control already has the label's text as its name.
    if (role === "LabelText") {
      const names = children.map((child) => textOf(child.name?.value));
      const label = oneLine(wordsIn(node));
      if (label && !fieldNames.some((fieldName) => fieldName.includes(label))) {
        yield line(role, quote(label), `[ref=${prefix}e${node.backendDOMNodeId}]`);
        return yield* each(depth + 1, label);
      }
      return yield* each(depth, [parentName, ...names].join(" "));
    }
    if (role === "MenuListPopup") {
      const names = children.map((child) => clip(textOf(child.name?.value), 40)).filter(Boolean);
      const more = names.length > MAX_OPTIONS ? ` | (${names.length - MAX_OPTIONS} more)` : "";
      if (names.length > 0) yield line("options:", names.slice(0, MAX_OPTIONS).join(" | ") + more);
      return;
    }
    if (PLAIN_ROLES.has(role) && !name && !isActionable) return yield* each(depth, parentName);

    // An editor of rich text is often a bare element, and in a frame of its own only the frame has a name.
    const isEditor = role === "generic" && properties.get("focusable") === true && properties.has("editable");
    const shownName = name || (isEditor ? frameName : "");
    const isDialog = DIALOG_ROLES.has(role);
    if (isDialog) openDialogs++;
    const value = textOf(node.value?.value);
    const level = properties.get("level");
    const url = urls && role === "link" ? textOf(properties.get("url")) : "";
    yield line(
      isEditor ? "textbox" : role || "node",
      shownName && quote(shownName),
      value && value !== name ? `value=${quote(value)}` : "",
      level ? `level=${level}` : "",
      ...STATES.map((state) => stateWord(state, properties.get(state))),
      url && `url=${clip(url, 80)}`,
      isActionable ? `[ref=${prefix}e${node.backendDOMNodeId}]` : "",
    );
    if (!FIELD_ROLES.has(role)) yield* each(depth + 1, name || parentName);
    if (isDialog) openDialogs--;
  }

  function wordsIn({ role, name, childIds = [] }: AxNode): string {
    if (role?.value === "StaticText") return textOf(name?.value);
    return childIds.map((id) => wordsIn(byId.get(id) ?? { nodeId: id })).join(" ");
  }

  for (const node of nodes) if (!inner.has(node.nodeId)) yield* walk(node, treeDepth, "");
}

function stateWord(state: string, value: unknown): string {
  if (value === "mixed") return `${state}=mixed`;
  return value === true || value === "true" ? state : "";
}
