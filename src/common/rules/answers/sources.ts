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

/** Words that only tell a place in a source, such as "line". The drawn list may leave them out. */
const PLACE_WORDS = /\b(?:lines?|pages?|and)\b/gi;
/** "Node docs:" beside a bare address. */
const TITLE = /^([^.!?]{1,40}?)(?::| [-–—])[\s.,;]*$/;
/** A link, an address or a file's name that is still being written. */
const HALF_NAME = /^(?:[!-~]*|\W{0,5}\[[^\]]*(?:\](?:\([^)]*)?)?)$/;

/** Longer lines are prose or data, and are not searched for links. */
const LONGEST_LINE = 2000;

/**
 * `body` is the text above the list. Null for a text that ends in anything else, as most do, and for a list that says
 * more than names and links: the row has no place for its words.
 */
export function readSourceBlock(
  text: string,
  streaming: boolean,
): { body: string; sources: Source[] } | null {
  if (!/source/i.test(text)) return null;
  const lines = text.split("\n");
  const head = lastHead(lines);
  if (!head) return null;

  // A heading such as "Source maps" begins a section, and "Source: a.ts rounds too early" is the answer itself.
  const first = readSourceItems(head.rest);
  if (first.words) return null;
  const { sources } = first;
  for (let at = head.at + 1; at < lines.length; at++) {
    if (!lines[at]!.trim()) continue;
    // The last line may still be half written. Without this, the row would come and go while the answer
    // streams in.
    const mayGoOn = streaming && at === lines.length - 1;
    const item = LIST_ITEM.exec(`${lines[at]} `)?.[1];
    if (item === undefined) return null;
    const named = readSourceItems(item);
    const isWhole = named.sources.length > 0 && !named.words;
    if (!isWhole && !(mayGoOn && HALF_NAME.test(named.words))) return null;
    sources.push(...named.sources);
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

/** `words` is what the line says beside its links and names, if anything. */
function readSourceItems(line: string): { sources: Source[]; words: string } {
  if (line.length > LONGEST_LINE) return { sources: [], words: line };
  const parts = readInline(line.trim());
  const found = linksIn(parts);
  let words = wordsBeside(parts);
  const title = TITLE.exec(words)?.[1];
  const hasAddress = parts.some((part) => typeof part === "object" && "address" in part);
  if (title && hasAddress && found.length === 1)
    return { sources: [{ ...found[0]!, text: title }], words: "" };
  // Without a link, the line may begin with a file's name.
  const [first = ""] = parts;
  const name = typeof first === "string" ? first.split(/[\s,;]/, 1)[0]! : "text" in first ? first.text : "";
  if (!found.length && looksLikePath(name)) {
    found.push(describeSource("", name));
    words = words.replace(name, "");
  }
  const says = /\p{L}/u.test(words.replace(PLACE_WORDS, ""));
  return { sources: found.filter(({ target }) => target), words: says ? words.trim() : "" };
}

function wordsBeside(parts: Inline[]): string {
  const words = parts.map((part) => {
    if (typeof part === "string") return part.replace(MAIL, "");
    if (part.kind === "address" || part.kind === "link") return "";
    if ("content" in part) return wordsBeside(part.content);
    return part.kind === "break" || isWebAddress(part.text) ? "" : part.text;
  });
  return words.join("");
}

function linksIn(parts: Inline[]): Source[] {
  return parts.flatMap((part) => {
    if (typeof part === "string") return (part.match(MAIL) ?? []).map((mail) => describeSource("", mail));
    if ("address" in part) return describeSource("", part.address.replace(/[()[\]].*/, ""));
    if (part.kind === "link") return describeSource(plainText(part.content), part.target ?? "");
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
