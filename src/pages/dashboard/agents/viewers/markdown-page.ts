/**
 * A Markdown file as a page. Unlike an answer it may hold HTML, which the browser reads into a document that never runs
 * and loads nothing. From there only the words and the few elements listed here are built anew for the app's own page.
 */
import MarkdownIt from "markdown-it";
import { baseName, kindForPath } from "../../../../common/rules/preview/file-kinds.ts";
import { markdownFileLink } from "../../../../common/rules/preview/links.ts";
import { h } from "../../../design/elements.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { lightenText } from "../turns/heavy-text.ts";
import { plainBlock } from "../turns/markdown/block.ts";
import { codeIn, colourCode } from "../turns/markdown/code-block.ts";
import { fenceNode } from "../turns/markdown/fences.ts";
import { filePlaces, linkFileNames } from "../turns/markdown/file-links.ts";
import { answerLink } from "../turns/markdown/links.ts";
import { taskItem } from "../turns/markdown/lists.ts";
import { quoteOrAlert } from "../turns/markdown/quotes.ts";

/** Beyond these limits text is shown as it was typed, so that no file can stall the page. */
const MOST_CHARACTERS = 500_000;
const MOST_ELEMENTS = 50_000;

const KEPT = new Set(
  (
    "p h1 h2 h3 h4 blockquote ul ol li strong em b i u s del ins sub sup kbd samp var mark small q cite dfn abbr " +
    "br hr dl dt dd details summary figure figcaption caption thead tbody tfoot tr th td div"
  ).split(" "),
);
const RENAMED: Record<string, string> = { h5: "h4", h6: "h4", center: "div", strike: "s", tt: "kbd" };
const DROPPED =
  "head, title, script, style, template, noscript, iframe, object, embed, audio, video, canvas, svg, math, select, textarea";

/** The heading of a file that other programs read: names and values between two lines of dashes. */
const FRONT_MATTER = /^---\r?\n((?:[\w-]+:.*|[ \t#-].*|)\r?\n)*?---\r?\n/;

/** Pictures that the page's `last` drawing shows are taken from there, so that they don't blink while it is edited. */
export function markdownPage(text: string, path: string, last?: HTMLElement): HTMLElement {
  const matter = FRONT_MATTER.exec(text)?.[0] ?? "";
  const end = text.length > MOST_CHARACTERS ? text.lastIndexOf("\n", MOST_CHARACTERS) + 1 : text.length;
  const reader = new MarkdownIt({ html: true, linkify: true });
  // What a link may open is decided where it is built.
  reader.validateLink = () => true;
  const html = reader.render(text.slice(matter.length, end));
  const written = new DOMParser().parseFromString(html, "text/html");
  for (const element of written.querySelectorAll(DROPPED)) element.remove();

  const page = h(
    "article",
    { class: "agent-msg-text agent-viewer-page" },
    matter && fenceNode(matter.replaceAll(/^---\r?\n/gm, "").trimEnd(), "yaml"),
    new PageBuilder(path, last).contentOf(written.body),
    end < text.length && plainBlock(text.slice(end)),
  );
  linkFileNames([page], filePlaces(path.slice(0, -baseName(path).length), text));
  for (const pre of codeIn(page)) colourCode(pre);
  return lightenText(page);
}

class PageBuilder {
  readonly #path: string;
  readonly #last: HTMLElement | undefined;
  #elements = 0;

  constructor(path: string, last: HTMLElement | undefined) {
    this.#path = path;
    this.#last = last;
  }

  contentOf(parent: Element): DocumentFragment {
    const content = document.createDocumentFragment();
    for (const node of parent.childNodes) {
      if (node instanceof Text) content.append(node.data);
      else if (!(node instanceof HTMLElement)) continue;
      else if (++this.#elements > MOST_ELEMENTS) content.append(node.textContent);
      else content.append(this.#build(node));
    }
    return content;
  }

  #build(written: HTMLElement): Node | string {
    const { localName } = written;
    switch (localName) {
      case "a":
        return this.#link(written);
      case "img":
        return this.#picture(written);
      case "pre":
        return fenceNode(written.textContent.replace(/\n$/, ""), languageOf(written.firstElementChild));
      case "code":
        return h("code", { class: "t-inline-code" }, written.textContent);
      case "table":
        return h(
          "div",
          { class: "agent-md-table", tabindex: 0, role: "group", "aria-label": "Table" },
          h("table", { class: "t-table", dir: "auto" }, this.contentOf(written)),
        );
      case "blockquote":
        return quoteOrAlert(this.#element(written));
      case "li":
        return taskItem(this.#element(written));
      default:
        return this.#element(written);
    }
  }

  #element(written: HTMLElement): HTMLElement {
    const tag = RENAMED[written.localName] ?? written.localName;
    const element = h(KEPT.has(tag) ? (tag as "div") : "span", {}, this.contentOf(written));
    if (/^(?:ul|ol|blockquote)$/.test(tag)) element.dir = "auto";
    const align = written.style.textAlign || written.getAttribute("align") || "";
    if (/^(?:center|right)$/.test(align)) element.dataset.align = align;
    for (const name of ["start", "colspan", "rowspan", "open"]) {
      const value = written.getAttribute(name) ?? "x";
      if (/^\d{0,3}$/.test(value)) element.setAttribute(name, value);
    }
    const anchor = written.id || (/^h\d$/.test(tag) && anchorOf(written.textContent));
    if (anchor) element.dataset.anchor = anchor;
    return element;
  }

  #link(written: HTMLElement): Node {
    // As a browser reads it, which makes "java\nscript:" one word.
    const target = (written.getAttribute("href") ?? "").replaceAll(/[\t\n\r]/g, "");
    const label = this.contentOf(written);
    if (!target) return h("span", { "data-anchor": written.id || written.getAttribute("name") }, label);
    // A link holds no other, and a picture in one is its words.
    for (const inner of label.querySelectorAll("a")) inner.replaceWith(...inner.childNodes);
    if (!target.startsWith("#")) return answerLink(markdownFileLink(target, this.#path), label);
    const place = anchorIn(target);
    const link = h("a", { class: "agent-md-link", role: "link", tabindex: 0 }, label);
    link.addEventListener("click", () => goTo(link, place));
    link.addEventListener("keydown", ({ key }) => key === "Enter" && goTo(link, place));
    return link;
  }

  /** Pictures of other sites are never loaded, since each would tell its site that the file was read. */
  #picture(written: HTMLElement): Node | string {
    const target = written.getAttribute("src") ?? "";
    const words = written.getAttribute("alt") || written.title || baseName(target.replace(/[?#].*/, ""));
    if (!target) return words;
    const path = markdownFileLink(target, this.#path);
    const link = answerLink(path, words || "Picture");
    if (!path.startsWith("/") || kindForPath(path) !== "image") return link;
    const shown = this.#last?.querySelector(`img[data-path="${CSS.escape(path)}"]`);
    const picture = shown ?? localPicture(path, words, link);
    for (const side of ["width", "height"]) {
      const size = written.getAttribute(side) ?? "";
      if (/^\d{1,4}(?:px|%)?$/.test(size)) picture.setAttribute(side, size);
      else picture.removeAttribute(side);
    }
    return picture;
  }
}

function localPicture(path: string, alt: string, otherwise: HTMLElement): HTMLElement {
  const picture = h("img", { alt, "data-path": path });
  void answerOf(window.zpAgent.previewReadFile({ path })).then((answer) => {
    if (!answer.ok || !answer.address) return picture.replaceWith(otherwise);
    picture.onerror = () => picture.replaceWith(otherwise);
    picture.src = answer.address;
  });
  return picture;
}

function languageOf(code: Element | null): string {
  return /(?:^|\s)language-(\S+)/.exec(code?.className ?? "")?.[1] ?? "";
}

/** The place in the page to which "#..." leads. Left as it was written if it isn't valid UTF-8. */
function anchorIn(target: string): string {
  const written = target.slice(1);
  try {
    return decodeURIComponent(written.replaceAll(/%(?![\da-f]{2})/gi, "%25"));
  } catch {
    return written;
  }
}

/** The name of a heading's place, as the sites that show such files make it. */
function anchorOf(heading: string): string {
  return heading
    .trim()
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}\s_-]/gu, "")
    .replaceAll(/\s/g, "-");
}

function goTo(link: HTMLElement, place: string): void {
  const places = link.closest(".agent-viewer-page")!.querySelectorAll<HTMLElement>("[data-anchor]");
  const wanted = [...places].find(({ dataset }) => dataset.anchor?.toLowerCase() === place.toLowerCase());
  wanted?.scrollIntoView({ block: "start" });
}
