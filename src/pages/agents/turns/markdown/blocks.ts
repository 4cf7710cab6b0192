import { h } from "../../../../design/elements.ts";
import { sanitizeText } from "../../../../rules/agent-output.ts";

/** An agent's text as blocks. `streaming` says that more of it is on its way. */
export function renderMarkdown(text: string, streaming = false): DocumentFragment {
  const blocks = document.createDocumentFragment();
  for (const paragraph of sanitizeText(text, { streaming }).split(/\n\s*\n/)) {
    if (paragraph.trim()) blocks.append(h("p", {}, paragraph.trim()));
  }
  return blocks;
}
