/** The marks within a line. Underscores, backslashes and every tag but the line break show as they were typed. */
import { h } from "../../../../design/elements.ts";
import { addressCode, answerLink } from "./links.ts";
import { simpleMathText } from "./simple-math.ts";
import { BARE_ADDRESS, isWebAddress, namesHost, trimWebAddress } from "./web-address.ts";

/**
 * The earliest form wins, and of two at one place the first here. None may read past the next opening mark of its own
 * kind, or a line of unclosed marks would be read once for each of them.
 */
const FORMS = [
  /`(?<code>[^`\n]+)`/,
  /\*\*\*(?<boldItalic>[^*\n]+)\*\*\*/,
  // Of three closing asterisks the first ends an italic within. Of four, the last two open the next bold.
  /\*\*(?!\*\*)(?<bold>[^\n]+?)\*\*(?!\*(?!\*))/,
  /~~(?<struck>[^~\n]+)~~/,
  // Not beside a space, where an asterisk multiplies.
  /\*(?!\s)(?<italic>[^*\n]+)(?<!\s)\*/,
  /!?\[(?<label>[^[\]\n]*)\]\((?<target><[^<>\n]+>|(?:[^()\s]|\([^()\s]*\))+)\)/,
  /(?<lineBreak><br\s*(?:\/\s*)?>)/,
  /(?<math>\$(?=[^$\n]*\\[a-z])[^$\n]*\$)/,
  /<(?<bracketed>https?:\/\/[^\s<>]+)>/,
  new RegExp(`(?<![\\w@/.-])(?<bare>${BARE_ADDRESS.source})`),
];
const ANY_FORM = new RegExp(FORMS.map(({ source }) => source).join("|"), "gi");

type Form = Partial<Record<string, string>>;

/** `links` is off inside a link's label, where nothing may open anything of its own. */
export function inlineMarkdown(text: string, links = true): DocumentFragment {
  const content = document.createDocumentFragment();
  let plain = "";
  let at = 0;
  for (let found = nextForm(text, 0); found; found = nextForm(text, at)) {
    const drawn = drawForm(found.form, links);
    plain += text.slice(at, found.start);
    at = found.end;
    if (typeof drawn === "string") plain += drawn;
    else {
      if (plain) content.append(plain);
      content.append(drawn);
      plain = "";
    }
  }
  plain += text.slice(at);
  if (plain) content.append(plain);
  return content;
}

function nextForm(text: string, from: number): { form: Form; start: number; end: number } | null {
  ANY_FORM.lastIndex = from;
  const match = ANY_FORM.exec(text);
  if (!match?.groups) return null;
  const form: Form = match.groups;
  form.bare &&= trimWebAddress(form.bare);
  return { form, start: match.index, end: match.index + (form.bare ?? match[0]).length };
}

function drawForm(form: Form, links: boolean): Node | string {
  const inside = (text: string) => inlineMarkdown(text, links);
  if (form.code) return codeSpan(form.code, links);
  if (form.boldItalic) return h("strong", {}, h("em", {}, inside(form.boldItalic)));
  if (form.bold) return h("strong", {}, inside(form.bold));
  if (form.struck) return h("del", { class: "agent-md-del" }, inside(form.struck));
  if (form.italic) return h("em", {}, inside(form.italic));
  if (form.lineBreak) return h("br");
  if (form.math) return simpleMathText(form.math);
  if (form.target) {
    const target = form.target.replace(/^<(.+)>$/, "$1");
    return answerLink(target, form.label ? inlineMarkdown(form.label, false) : target);
  }
  const address = form.bracketed ?? form.bare ?? "";
  return links && (form.bracketed || namesHost(address)) ? answerLink(address, address) : address;
}

function codeSpan(text: string, links: boolean): HTMLElement {
  const code = h("code", { class: "t-inline-code" }, text);
  return links && isWebAddress(text) ? addressCode(code, text) : code;
}
