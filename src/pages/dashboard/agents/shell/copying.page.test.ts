import { exchange } from "../../../../../test/pages/agents/records.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { h } from "../../../design/elements.ts";
import { all, openWith } from "../conversation/conversation.fixture.ts";

const answer = () => all(".agent-turn-answer")[0]!;

/** What a mail gets when the answer is copied. */
async function copied(): Promise<string> {
  getSelection()!.selectAllChildren(answer());
  await person.press("Control+C");
  let html: string | undefined;
  const paste = (event: ClipboardEvent) => {
    html = event.clipboardData!.getData("text/html");
  };
  const mail = h("textarea", { paste });
  document.body.append(mail);
  mail.focus();
  await person.press("Control+V");
  await until(() => html !== undefined);
  mail.remove();
  return html!;
}

test("an answer is copied from a dark window as from a light one, and the window stays dark", async () => {
  await openWith(
    exchange("Hi", "**All** of [it](a.ts):\n\n```ts\nif (a) b();\n```\n\n| A | B |\n| - | - |\n| 1 | 2 |"),
  );
  const shown = getComputedStyle(answer()).color;
  const dark = await copied();
  await until(() => getComputedStyle(answer()).color === shown);
  document.documentElement.dataset.agentTheme = "light";
  assert.equal(dark, await copied());
});

test("copied links lead to their web page or mail, and those to files nowhere", async () => {
  const said = "[guide](www.a.b/?q=1) [Ada](mailto:ada@a.b) [cart](src/cart.ts)";
  await openWith(exchange("Hi", said));
  const mail = new DOMParser().parseFromString(await copied(), "text/html");
  const addresses = [...mail.querySelectorAll("a")].map((link) => link.getAttribute("href"));
  assert.deepEqual(addresses, ["https://www.a.b/?q=1", "mailto:ada@a.b", null]);
  await until(() => !answer().querySelector("[href]"));
});
