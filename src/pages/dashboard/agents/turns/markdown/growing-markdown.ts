import { sanitizeText } from "../../../../../common/rules/answers/agent-output.ts";
import { liftSources, type PlacedBlock, readBlocks } from "./blocks.ts";
import { type CodeLine, codeIn, codeLines, codeRow, isCode, sameLine } from "./code-block.ts";
import { filePlaces, linkFileNames } from "./file-links.ts";

/** Where a block ends is decided by no more than this many lines of the next: a table shows by its second. */
const DECIDING_LINES = 2;

/**
 * A text that is still arriving, drawn as `renderMarkdown` would. Finished blocks are read once, and only the nodes
 * that differ are changed, so a selection or a sideways scroll in it lasts.
 */
export class GrowingMarkdown {
  readonly #host: HTMLElement;
  readonly #cwd: string;
  /** The beginning of the text that can't change its look any more, and how many blocks it made. */
  #prefix = "";
  #stable = 0;
  readonly #drawnCode = new WeakMap<HTMLElement, CodeLine[]>();

  constructor(host: HTMLElement, cwd: string) {
    this.#cwd = cwd;
    this.#host = host;
  }

  draw(written: string): void {
    const whole = sanitizeText(written, { streaming: true });
    const { body: text, sources } = liftSources(whole, true);
    if (!text.startsWith(this.#prefix)) {
      this.#prefix = "";
      this.#stable = 0;
    }
    const rest = text.slice(this.#prefix.length);
    const blocks = readBlocks(rest, true);
    const nodes = [...blocks.map(({ node }) => node), ...sources];
    linkFileNames(nodes, filePlaces(this.#cwd, whole));
    this.#patch(this.#host, nodes, this.#stable);
    this.#settle(rest.split("\n"), blocks);
  }

  #settle(lines: string[], blocks: PlacedBlock[]): void {
    const finished = blocks.findLastIndex(({ start }) => start + DECIDING_LINES < lines.length);
    if (finished < 1) return;
    this.#prefix += `${lines.slice(0, blocks[finished]!.start).join("\n")}\n`;
    this.#stable += finished;
  }

  /** Makes the children from `start` on equal to `fresh`. */
  #patch(parent: Node, fresh: Node[], start: number): void {
    let old: ChildNode | null = parent.childNodes[start] ?? null;
    for (const node of fresh) {
      const next: ChildNode | null = old?.nextSibling ?? null;
      if (!old) parent.appendChild(this.#coloured(node));
      // The last one has almost always grown, and comparing it first would read it once more at every level.
      else if (node === fresh.at(-1) || !old.isEqualNode(node)) this.#update(old, node);
      old = next;
    }
    while (old?.nextSibling) old.nextSibling.remove();
    old?.remove();
  }

  #update(old: ChildNode, fresh: Node): void {
    if (old instanceof Text && fresh instanceof Text) rewrite(old, fresh.data);
    else if (!old.cloneNode().isEqualNode(fresh.cloneNode())) old.replaceWith(this.#coloured(fresh));
    else if (isCode(old)) this.#drawCode(old, fresh.textContent ?? "");
    else if (!(old instanceof HTMLElement && old.dataset.source)) this.#patch(old, [...fresh.childNodes], 0);
  }

  #coloured(fresh: Node): Node {
    if (fresh instanceof Element) for (const pre of codeIn(fresh)) this.#drawCode(pre, pre.textContent);
    return fresh;
  }

  /** Building the rows is most of what a long block costs, so those above the first change stay. */
  #drawCode(pre: HTMLElement, code: string): void {
    const drawn = this.#drawnCode.get(pre) ?? [];
    const lines = codeLines(code, pre.dataset.language ?? "");
    let kept = 0;
    while (sameLine(lines[kept], drawn[kept])) kept++;
    this.#patch(pre, lines.slice(kept).map(codeRow), kept);
    this.#drawnCode.set(pre, lines);
  }
}

function rewrite(text: Text, words: string): void {
  if (words === text.data) return;
  if (words.startsWith(text.data)) text.appendData(words.slice(text.length));
  else text.data = words;
}
