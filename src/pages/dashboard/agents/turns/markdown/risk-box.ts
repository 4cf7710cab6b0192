/** A list under one of a few section names is what the user should read before agreeing, so it stands out. */
import { type Block, type DrawNested, endOfRun } from "./block.ts";
import { isBlank, isListItem } from "./line-kinds.ts";
import { readList } from "./lists.ts";
import { alertNode, WARNING } from "./quotes.ts";

const RISK_LABELS = [
  "things to (?:keep in mind|watch|know)",
  "(?:keep|bear) in mind",
  "worth knowing",
  "(?:caveat|risk|warning|gotcha)s?",
  "watch out(?: for)?",
  "heads[ -]up",
  "known (?:issues|gaps|limitations|risks)",
  "limitations",
  "be careful",
  "before you (?:say yes|start|continue|proceed|approve)",
];
const RISK_LABEL = new RegExp(`^(?:${RISK_LABELS.join("|")})$`, "i");

/** Null unless the label is such a name and a list follows from `at`. */
export function riskBox(label: string, lines: string[], at: number, drawNested: DrawNested): Block | null {
  const title = label.trim();
  const start = endOfRun(lines, at, isBlank);
  if (!RISK_LABEL.test(title) || !isListItem(lines[start] ?? "")) return null;
  const { node, end } = readList(lines, start, drawNested);
  return { node: alertNode({ ...WARNING, label: title }, node), end };
}
