import { assert, test } from "../../../test/pages/harness.ts";
import { h } from "./elements.ts";
import { fitAll, fitMiddle } from "./fit-middle.ts";
import { add } from "./page.fixture.ts";

/** A name in a font of fixed width, whose room is `letters` letters. */
function name(full: string, letters: number, style = ""): HTMLElement {
  const room = `font: 20px monospace; letter-spacing: 0; width: ${letters + 0.2}ch`;
  return add(
    h("div", { "data-full": full, style: `${room}; overflow: hidden; white-space: nowrap; ${style}` }),
  );
}

test("a name keeps as much of both its ends as there is room for", () => {
  const cases = [
    [name("abcdefghij", 10), "abcdefghij"],
    [name("abcdefghij", 6), "abc…ij"],
    [name("abcdefghij", 3), "a…j"],
    [name("abcdefghij", 2), "…"],
    [name("abcdefghij", 6, "box-sizing: content-box; padding: 0 2ch"), "abc…ij"],
    [name("abcdefghij", 2, "display: none"), "abcdefghij"],
    // The measured width of a text leaves out its indent, so only the real layout shows that more must be
    // cut.
    [name("abcdefghij", 7, "text-indent: 2ch"), "ab…ij"],
  ] as const;
  fitAll();
  assert.deepEqual(
    cases.map(([element]) => element.textContent),
    cases.map(([, wanted]) => wanted),
  );
});

test("an emoji is never cut in two", () => {
  const elements = [5, 6, 7, 8, 9].map((letters) => name("👩‍💻".repeat(20), letters));
  fitAll();
  for (const { textContent } of elements) assert.equal(textContent.replaceAll("👩‍💻", ""), "…");
});

test("a cut name is its own tooltip until it fits again, unless the page gave it one", () => {
  const [plain, explained] = [name("abcdefghij", 6), name("abcdefghij", 6)];
  explained.dataset.tip = "~/code";
  fitAll();
  assert.deepEqual([plain.dataset.tip, explained.dataset.tip], ["abcdefghij", "~/code"]);
  for (const element of [plain, explained]) {
    element.style.width = "20ch";
    fitMiddle(element);
  }
  assert.deepEqual(
    [plain.textContent, plain.dataset.tip, explained.dataset.tip],
    ["abcdefghij", undefined, "~/code"],
  );
});
