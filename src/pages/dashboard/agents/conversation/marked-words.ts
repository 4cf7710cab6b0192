/** Streamed words give way to their saved copy, which is made of new nodes. What is marked in them stays marked. */

/** Returns what marks the same words in the copy, or nothing when none are marked. */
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

/** Between two paragraphs, a mark begins in the second and ends in the first. */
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
