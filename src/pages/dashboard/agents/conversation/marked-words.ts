/** Keeps words selected when streamed text gives way to its saved copy, which is made of new nodes. */

/** Returns a function that selects the same words in the copy, or nothing if none are selected. */
export function marksIn(words: HTMLElement): ((copy: HTMLElement) => void) | undefined {
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = getSelection()!;
  if (isCollapsed || !words.contains(anchorNode) || !words.contains(focusNode)) return undefined;
  const from = lettersBefore(words, anchorNode!, anchorOffset);
  const to = lettersBefore(words, focusNode!, focusOffset);
  return (copy) =>
    getSelection()!.setBaseAndExtent(...spotAfter(copy, from, from < to), ...spotAfter(copy, to, to < from));
}

function lettersBefore(words: HTMLElement, node: Node, offset: number): number {
  const range = new Range();
  range.setStart(words, 0);
  range.setEnd(node, offset);
  return String(range).length;
}

/** At the border of two paragraphs, a selection begins in the second one, and ends in the first. */
function spotAfter(copy: HTMLElement, letters: number, begins: boolean): [Node, number] {
  const texts = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT);
  let left = letters;
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text;
    if (left < length || (left === length && !begins)) return [texts.currentNode, left];
    left -= length;
  }
  return [copy, copy.childNodes.length];
}
