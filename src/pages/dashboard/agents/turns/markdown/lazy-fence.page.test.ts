import { assert, test, until } from "../../../../../../test/pages/harness.ts";
import { h } from "../../../../design/elements.ts";
import { codeIn, colourCode } from "./code-block.ts";
import { type DrawFence, lazyFence } from "./lazy-fence.ts";

test("a fence is loaded once, and the blocks that waited as code are drawn unless their data is no use", async () => {
  const { promise, resolve } = Promise.withResolvers<DrawFence>();
  let loads = 0;
  const draw = lazyFence("bars", () => {
    loads++;
    return promise;
  });
  assert.equal(loads, 0);
  const answer = document.body.appendChild(h("div", {}, draw("1\n\n2"), draw("nonsense")));
  for (const pre of codeIn(answer)) colourCode(pre);
  const shown = () =>
    [...answer.querySelectorAll("pre, figure")].map((block) => `${block.localName} ${block.textContent}`);
  assert.deepEqual(shown(), ["pre 1\n\n2", "pre nonsense"]);

  resolve((data) => (data === "nonsense" ? null : h("figure", {}, data)));
  await until(() => answer.querySelector("figure"));
  answer.append(draw("3")!);
  assert.deepEqual(shown(), ["figure 1\n\n2", "pre nonsense", "figure 3"]);
  assert.equal(loads, 1);
});
