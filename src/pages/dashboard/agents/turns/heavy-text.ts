/**
 * Laying text out can cost far more than reading it: a megabyte takes seconds, and an unbroken run of letters that join
 * or kern is shaped again for every line it wraps to. Such text goes in pieces, laid out only when they come into view.
 */
import { h } from "../../../design/elements.ts";

const HEAVY_CHARS = 20_000;
const UNBROKEN = /(?:^|\s)\S{300}/;
const PIECE_CHARS = 2000;

/** Cuts the heavy texts in `root` into pieces. Ordinary text stays as it is, and no character changes. */
export function lightenText<Root extends Node>(root: Root): Root {
  const heavy: Text[] = [];
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (text.length > HEAVY_CHARS || UNBROKEN.test(text.data)) heavy.push(text);
  }
  for (const text of heavy)
    text.replaceWith(h("span", { class: "agent-heavy-text" }, ...piecesOf(text.data)));
  return root;
}

function piecesOf(text: string): (HTMLElement | string)[] {
  if (text.length <= PIECE_CHARS) return [text];
  const pieces: HTMLElement[] = [];
  for (let start = 0; start < text.length; ) {
    const piece = firstPiece(text.slice(start, start + PIECE_CHARS));
    pieces.push(h("span", {}, piece));
    start += piece.length;
  }
  return pieces;
}

/** Up to a line's end or a word's where there is one, and never to the middle of a character. */
function firstPiece(text: string): string {
  if (text.length < PIECE_CHARS) return text;
  const end = [text.lastIndexOf("\n"), text.lastIndexOf(" ")].find((at) => at >= PIECE_CHARS / 2);
  return end ? text.slice(0, end + 1) : text.replace(/[\ud800-\udbff]$/, "");
}
