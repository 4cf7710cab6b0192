/** The list of pages and files with which an answer may end. */
import { fenceAfter } from "./code-fences.ts";
import { looksLikePath, withoutLines } from "./file-names.ts";
import { type Inline, plainText, readInline } from "./inline-marks.ts";
import { isWebAddress } from "./web-address.ts";

export interface Source {
  text: string;
  target: string;
  kind: "web" | "code" | "doc";
}

const CODE_FILE =
  /\.(?:py|[mc]?js|tsx?|jsx|rs|go|rb|java|kt|swift|[mchr]|cc|[ch]pp|cs|php|(?:z|ba)?sh|sql|json|ya?ml|toml|s?css|html|vue|lua|ipynb)$/i;

const SOURCE_HEAD = /^(#{1,4})?\s*(?:\*\*|__)?\s?sources?\b\s?(?:\*\*|__)?\s?(:)?(?:\*\*|__)?(.*)/i;
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s+(.*)/;
const MAIL = /mailto:[^\s<>()[\]]+/gi;

/** Longer lines are prose or data, and are not searched for links. */
const LONGEST_LINE = 2000;

/** `body` is the text above the list. Null for a text that ends in anything else, as most do. */
export function readSourceBlock(text: string): { body: string; sources: Source[] } | null {
  if (!/source/i.test(text)) return null;
  const lines = text.split("\n");
  const head = lastHead(lines);
  if (!head) return null;

  const sources = readSourceItems(head.rest);
  // A heading such as "Source maps" begins a section, whose words would be lost.
  if (!sources.length && /\p{L}/u.test(head.rest)) return null;
  for (let at = head.at + 1; at < lines.length; at++) {
    if (!lines[at]!.trim()) continue;
    // The last line may be half written, and the row would come and go with every paint.
    const isLast = at === lines.length - 1;
    const item = LIST_ITEM.exec(isLast ? `${lines[at]} ` : lines[at]!)?.[1];
    const named = readSourceItems(item ?? "");
    if (item === undefined || (!named.length && !isLast)) return null;
    sources.push(...named);
  }
  const byTarget = Map.groupBy(sources, ({ target }) => target);
  if (!byTarget.size) return null;
  return {
    body: lines.slice(0, head.at).join("\n"),
    sources: [...byTarget.values()].map(([first]) => first!),
  };
}

function lastHead(lines: string[]): { at: number; rest: string } | null {
  let head = null;
  let fence = "";
  for (const [at, line] of lines.entries()) {
    const [, hashes, colon, rest = ""] = (!fence && SOURCE_HEAD.exec(line.trim())) || [];
    if (hashes || colon) head = { at, rest };
    fence = fenceAfter(fence, line);
  }
  return head;
}

function readSourceItems(line: string): Source[] {
  if (line.length > LONGEST_LINE) return [];
  const parts = readInline(line.trim());
  const found = linksIn(parts);
  // Else the line may begin with a file's name.
  const [first = ""] = parts;
  const name = typeof first === "string" ? first.split(/[\s,;]/, 1)[0]! : "text" in first ? first.text : "";
  if (!found.length && looksLikePath(name)) found.push(describeSource("", name));
  return found.filter(({ target }) => target);
}

function linksIn(parts: Inline[]): Source[] {
  return parts.flatMap((part) => {
    if (typeof part === "string") return (part.match(MAIL) ?? []).map((mail) => describeSource("", mail));
    if ("address" in part) return describeSource("", part.address.replace(/[()[\]].*/, ""));
    if ("target" in part) return describeSource(plainText(part.content), part.target ?? "");
    if ("content" in part) return linksIn(part.content);
    return part.kind === "code" && isWebAddress(part.text) ? describeSource("", part.text) : [];
  });
}

function describeSource(label: string, written: string): Source {
  const text = label.trim();
  const target = written
    .trim()
    .replace(/[.,;:!]+$/, "")
    .replace(/^([^([]*)[)\]]$/, "$1")
    .replace(/^(?=www\.)/i, "https://");
  if (/^(?:https?|mailto):/i.test(target)) return { text: text || webLabel(target), target, kind: "web" };
  const name = withoutLines(target).split("/").findLast(Boolean) ?? target;
  return { text: text || name, target, kind: CODE_FILE.test(name) ? "code" : "doc" };
}

/** Where a click leads: the host without a user's name before it, or the mail address. */
function webLabel(address: string): string {
  if (/^mailto:/i.test(address)) return address.replaceAll(/^mailto:|\?.*/gi, "");
  const [authority = ""] = address.replace(/^https?:\/*/i, "").split(/[/\\?#]/, 1);
  return authority
    .replace(/^.*@/, "")
    .toLowerCase()
    .replace(/^www\./, "");
}
