import { type Inline, readInline } from "../../../../../common/rules/answers/inline-marks.ts";
import { isWebAddress, namesHost } from "../../../../../common/rules/answers/web-address.ts";
import { h } from "../../../../design/elements.ts";
import { addressCode, answerLink } from "./links.ts";
import { simpleMathText } from "./simple-math.ts";

/** The text of a line or a paragraph, with the marks in it drawn. */
export function inlineMarkdown(text: string): DocumentFragment {
  return fragmentOf(readInline(text), true);
}

/** `links` is off inside a link's label, where nothing may open anything of its own. */
function fragmentOf(parts: Inline[], links: boolean): DocumentFragment {
  const fragment = document.createDocumentFragment();
  let words = "";
  for (const part of parts) {
    const drawn = draw(part, links);
    if (typeof drawn === "string") words += drawn;
    else {
      fragment.append(words, drawn);
      words = "";
    }
  }
  fragment.append(words);
  return fragment;
}

function draw(part: Inline, links: boolean): Node | string {
  if (typeof part === "string") return part;
  switch (part.kind) {
    case "code": {
      const code = h("code", { class: "t-inline-code" }, part.text);
      return links && isWebAddress(part.text) ? addressCode(code, part.text) : code;
    }
    case "break":
      return h("br");
    case "math":
      return simpleMathText(part.text);
    case "address": {
      const { address, bracketed } = part;
      return links && (bracketed || namesHost(address)) ? answerLink(address, address) : address;
    }
    case "link": {
      const target = part.target ?? "";
      const label = part.content.length ? fragmentOf(part.content, false) : target;
      return links ? answerLink(target, label) : label;
    }
    case "struck":
      return h("del", { class: "agent-md-del" }, fragmentOf(part.content, links));
    default:
      return h(part.kind, {}, fragmentOf(part.content, links));
  }
}
