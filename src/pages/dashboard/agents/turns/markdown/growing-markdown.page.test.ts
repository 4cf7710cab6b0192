import { assert, test } from "../../../../../../test/pages/harness.ts";
import { h } from "../../../../design/elements.ts";
import { renderMarkdown } from "./blocks.ts";
import { GrowingMarkdown } from "./growing-markdown.ts";
import { LONG_ANSWER } from "./samples.fixture.ts";

Object.assign(window, { zpAgent: { resolvePath: async () => ({ ok: false }) } });

const TEXTS = [
  "See a.ts and `b.json`.\n\nOne\n\nTwo\n\nSources:\n\n- [A](https://a.org)\n- c.md\n- d.md\n\nNo list after all",
  LONG_ANSWER,
  "Intro:\n\n- one\n\n  more of one\n\n- two\n\n10. ten\n\n11. eleven\n\n2 apples\n\n-5 is no item\n\n---\n\n**Risks:**\n\n- one\n\nEnd 👩‍👩‍👧.",
  "````md\n```js\na\n\nb\n```\n````\n\nAfter",
  "~~~\n```\n~~~\n\nstill code\n\n```\n\nAfter\n\n-\n\n42.\n\nEnd",
  "     ```js\n/* a\n\nb\n*\n\nc */\n     ```\n\nAfter\r\n\r\nit\r\n\r\nEnd",
  "- ```sh\na\n\nb\n\n  ```\n\nAfter\n\nEnd",
  "one\n\ntwo\na|b\n-|-x\n\nthree\na|b\n-|-\nc|d\n\n# Risks\n\n\n- e\n\nEnd",
  'Which?\n\n```choices\n["Yes",\n"No"]\n```\n\n```json\n{"a"\n\n: 1}\n```',
  `\`\`\`\n${"x".repeat(320)}\ny\n\`\`\``,
];

test("however a text is cut into pieces, each drawing is what a whole rendering of it would be", () => {
  for (const text of TEXTS) {
    for (const size of text === LONG_ANSWER ? [7, 83] : [1, 7, 18]) {
      const host = h("div");
      const markdown = new GrowingMarkdown(host, "");
      for (let end = size; end < text.length + size; end += size) {
        const part = text.slice(0, end);
        markdown.draw(part);
        assert.equal(
          host.innerHTML,
          h("div", {}, renderMarkdown(part, "", true)).innerHTML,
          JSON.stringify(part),
        );
      }
      assert.equal(host.innerHTML, h("div", {}, renderMarkdown(text, "")).innerHTML, "as it is saved:");
    }
  }
});

test("finished blocks and finished rows of code are not drawn again, until the text begins otherwise", () => {
  const host = h("div");
  const markdown = new GrowingMarkdown(host, "");
  const text = "First.\n\n1. Then:\n   ```js\n   let a = 1;\n   let b";
  markdown.draw(text);
  // A node that is built again loses this mark.
  for (const finished of host.querySelectorAll(":scope > p, .t-ln:first-child")) finished.append("!");

  markdown.draw(`${text} = 2;\n   let c`);
  assert.equal(host.textContent, "First.!Then:jslet a = 1;\n!let b = 2;\nlet c");
  markdown.draw("Other");
  assert.equal(host.innerHTML, "<p>Other</p>");
});

test("offered replies show only once they are all there", () => {
  const open = 'Which?\n```choices\n["Yes", "N';
  assert.equal(renderMarkdown(open, "", true).textContent, "Which?");
  assert.equal(renderMarkdown(`${open}o"]\n\`\`\``, "", true).textContent, "Which?1Yes2No");
});
