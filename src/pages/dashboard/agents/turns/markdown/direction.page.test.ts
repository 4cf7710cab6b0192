import "../../../dashboard.css";
import { assert, person, picture, test } from "../../../../../../test/pages/harness.ts";
import { h } from "../../../../design/elements.ts";
import { renderMarkdown } from "./blocks.ts";
import "./markdown.css";

Object.assign(window, { zpAgent: { resolvePath: async () => ({ ok: false }) } });

function draw(text: string, width = 480): HTMLElement {
  const answer = h("div", { class: "agent-msg-text" }, renderMarkdown(text, "/w"));
  answer.style.width = `${width}px`;
  document.body.style.display = "block";
  document.body.replaceChildren(answer);
  return answer;
}

/** How far an element's words lie from the left and the right edge of the answer. */
function edges(answer: HTMLElement, selector: string): { left: number; right: number } {
  const range = new Range();
  range.selectNodeContents(answer.querySelector(selector)!);
  const [words, all] = [range.getBoundingClientRect(), answer.getBoundingClientRect()];
  return { left: words.left - all.left, right: all.right - words.right };
}

test("lists, quotes and tables of an Arabic answer run from the right, and English ones from the left", async () => {
  const blocks = (words: string) =>
    `1. ${words}\n\n- ${words}\n\n> ${words}\n\n|${words}|x|\n|-|-|\n|${words}|npm test!|`;
  for (const [words, near, far] of [
    ["افتح الملف", "right", "left"],
    ["Open it", "left", "right"],
  ] as const) {
    const answer = draw(blocks(words));
    await picture(`direction-${near}`);
    for (const selector of ["ol > li", "ul > li", "blockquote > p", "th:first-child", "td:first-child"]) {
      const room = edges(answer, selector);
      assert.ok(room[near] < 50 && room[far] > 100, `${selector}: ${JSON.stringify(room)}`);
    }
  }
});

test("code in an Arabic list or table reads from the left", () => {
  const code = "`--watch()`";
  const answer = draw(`1. افتح ${code}\n\n   \`\`\`sh\n   --watch()\n   \`\`\`\n\n|الملف|\n|-|\n|${code}|`);
  const codes = [...answer.querySelectorAll("code, pre")];
  assert.equal(codes.length, 3);
  for (const element of codes) {
    const range = new Range();
    const leftOf = (sign: string) => {
      const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
      while (!texts.nextNode()?.textContent?.includes(sign));
      const at = texts.currentNode.textContent!.indexOf(sign);
      range.setStart(texts.currentNode, at);
      range.setEnd(texts.currentNode, at + 1);
      return range.getBoundingClientRect().left;
    };
    assert.ok(leftOf("-") < leftOf("w") && leftOf("w") < leftOf(")"), element.localName);
    assert.ok(leftOf("-") - element.getBoundingClientRect().left < 50, element.localName);
  }
});

test("Arabic strings in code keep their places", () => {
  const answer = draw('```json\n{ "تحية": "مرحبا", "وداع": "سلام" }\n```');
  const places = [...answer.querySelectorAll("pre span span")]
    .filter(({ textContent }) => /\p{L}/u.test(textContent))
    .map((part) => part.getBoundingClientRect().left);
  assert.equal(places.length, 4);
  assert.deepEqual(
    places,
    places.toSorted((one, other) => one - other),
  );
});

test("figures stand under the name of their column, which runs from the right in an Arabic table", () => {
  for (const [name, far] of [
    ["الارتفاع", "left"],
    ["Height", "right"],
  ] as const) {
    const answer = draw(`|${name}|${name}|\n|-|-:|\n|${name}|12 cm|`);
    for (const selector of ["th:last-child", "td:last-child"])
      assert.ok(edges(answer, selector)[far] < 50, `${name}: ${selector}`);
  }
});

test("a figure and its unit stay in one line of a narrow table", async () => {
  await person.resize(800, 600);
  const long = "a sentence with many words ".repeat(4);
  const answer = draw(`|Height|What it means|Why|\n|:-|-|-|\n|12 cm|${long}|${long}|`, 300);
  const range = new Range();
  range.selectNodeContents(answer.querySelector("td")!);
  assert.equal(range.getClientRects().length, 1);
});
