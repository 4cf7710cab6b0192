import { assert, test } from "../../../../../test/pages/harness.ts";
import { h } from "../../../design/elements.ts";
import { lightenText } from "./heavy-text.ts";

test("heavy text goes in small pieces that hold every character whole", () => {
  for (const text of ["x".repeat(5000), `a${"😀".repeat(5000)}`, "a short line\n".repeat(3000)]) {
    const block = lightenText(h("p", {}, text));
    const pieces = [...block.querySelectorAll(".agent-heavy-text > span")].map((piece) => piece.textContent);
    assert.equal(pieces.join(""), text);
    assert.ok(pieces.every((piece) => piece.length <= 2000 && piece.isWellFormed()));
  }
});

test("a long paragraph of ordinary words is left as it is", () => {
  assert.equal(lightenText(h("p", {}, "some words ".repeat(1000))).childElementCount, 0);
});
