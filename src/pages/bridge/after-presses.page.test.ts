import { assert, person, until } from "../../../test/pages/harness.ts";
// A press counts as over after two seconds, and on a busy computer these may last longer.
import { timedTest as test } from "../design/page.fixture.ts";
import { afterPresses } from "./after-presses.ts";
import { fakeTransport } from "./bridge.fixture.ts";

test("a list that is built anew at each news keeps the button that is being pressed, and hears all in its order", async (turn) => {
  const { transport, push } = fakeTransport({ answers: { "list.read": "answer" } });
  const { on, request } = afterPresses(transport);
  const heard: unknown[] = [];
  const draw = (news: unknown) => {
    heard.push(news);
    const button = document.createElement("button");
    button.textContent = String(news);
    button.onclick = () => heard.push(`clicked ${news}`);
    document.body.replaceChildren(button);
  };
  const end = on("list.changed", draw);
  push("list.changed", 1);
  document.addEventListener(
    "pointerdown",
    async () => {
      push("list.changed", 2);
      void request("list.read", []).then(draw);
      await null;
      push("list.changed", 3);
    },
    { once: true },
  );
  await person.click(document.querySelector("button")!);
  await until(() => heard.length === 5);
  assert.deepEqual(heard, [1, "clicked 1", 2, "answer", 3]);

  document.addEventListener("pointerdown", () => push("list.changed", 4), { once: true });
  document.querySelector("button")!.onclick = end;
  await person.click(document.querySelector("button")!);
  push("list.changed", 5);
  await turn(50);
  assert.equal(heard.length, 5, "whoever has stopped listening hears nothing more");
});

test("a press that is over when it is told of, as one in a web page's own window, holds nothing up", () => {
  const { transport, push } = fakeTransport();
  const heard: unknown[] = [];
  afterPresses(transport).on("list.changed", (news) => heard.push(news));
  for (const type of ["pointerdown", "pointerup"])
    document.body.dispatchEvent(new PointerEvent(type, { bubbles: true, composed: true }));
  push("list.changed", 1);
  assert.deepEqual(heard, [1]);
});
