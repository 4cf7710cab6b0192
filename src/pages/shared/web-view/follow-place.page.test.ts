import { test, until } from "../../../../test/pages/harness.ts";
import { h } from "../../design/elements.ts";
import { followPlace } from "./follow-place.ts";

test("an element is followed also when it moves right after it has got another size", async () => {
  const element = h("div", { style: "position: fixed; left: 0; top: 0; width: 200px; height: 100px" });
  document.body.append(element);
  let place = 0;
  followPlace(element, () => {
    place = element.getBoundingClientRect().x;
  });
  // As when the column gets its width first, and the chat beside it a moment later.
  new ResizeObserver(() => {
    element.style.left = `${element.offsetWidth / 2}px`;
  }).observe(element);
  for (const width of [200, 400]) {
    element.style.width = `${width}px`;
    await until(() => place === width / 2);
  }
});
