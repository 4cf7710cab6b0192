import { exchange } from "../../../../../../test/pages/agents/records.ts";
import { bridge, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { menu } from "../../../../design/menu.ts";
import { all, ask, atRest, openWith } from "../../conversation/conversation.fixture.ts";
import { redraw } from "../../model/redraw.ts";
import { LONG_ANSWER } from "./samples.fixture.ts";

const labelled = (label: string) => all(`[aria-label="${label}"]`)[0]!;

async function copiedBy(label: string): Promise<string | undefined> {
  const before = bridge.calls("copyText").length;
  await person.click(labelled(label));
  await until(() => bridge.calls("copyText").length > before);
  return bridge.calls("copyText").at(-1)?.[0];
}

test("web pages and files open in the preview and mail outside, by mouse and by key, and a refusal is told", async () => {
  // In a narrow window the preview covers the chat, whose links then take no keys.
  await person.resize(1440, 700);
  await openWith(
    exchange("Hi", "www.a.b, [mail](mailto:c@d.e), `http://localhost:3000`, [page](out/a.html:12)"),
  );
  bridge.answer("openUrl", () => ({ ok: false, error: "No mail program" }));
  bridge.answer("resolvePath", ({ path }) => ({ ok: true, path: `/shop/${path}`, isDirectory: false }));
  const shown = () => bridge.calls("previewShowNative").map(([tab]) => tab.kind === "browser" && tab.url);
  const here = location.href;

  await person.click(all("a")[0]!);
  for (const count of [1, 1, 2]) {
    await until(() => shown().length === count);
    await person.press("Tab");
    await person.press("Enter");
  }

  await until(() => shown().length === 3);
  assert.deepEqual(shown(), ["https://www.a.b/", "http://localhost:3000/", "file:///shop/out/a.html"]);
  assert.deepEqual(bridge.calls("openUrl").flat(), ["mailto:c@d.e"]);
  assert.equal(toastText(), "No mail program");
  assert.equal(location.href, here);
});

test("a web link's menu copies and opens its full address", async () => {
  await openWith(exchange("Hi", "[here](www.a.b)"));
  for (const [label, operation] of [
    ["Copy link", "copyText"],
    ["Open in default browser", "openUrl"],
  ] as const) {
    await person.click(all("a")[0]!, { button: "right" });
    const items = [...menu.element()!.querySelectorAll(".t-menu__item")];
    await person.click(items.find((item) => item.textContent.includes(label))!);
    await until(() => bridge.calls(operation).length && !document.querySelector(".t-menu"));
    assert.deepEqual(bridge.calls(operation), [["https://www.a.b/"]]);
  }
});

test("Copy gives all that a block holds by now, though it was drawn when it held less", async () => {
  const turn = await ask(await openWith([]));
  const write = async (text: string) => {
    turn.stream(text);
    await atRest();
  };
  await write("```go\nif a {");
  await write("\n\n\tb()  \n}\n```\n\n| File | Size |\n|-|-|\n| `__init__.py` | 1");
  await write("2 | extra |\n| a \\| b |\n");

  assert.equal(await copiedBy("Copy code"), "if a {\n\n\tb()  \n}");
  assert.equal(await copiedBy("Copy table"), "File\tSize\n__init__.py\t12 | extra\na | b\t");
  assert.equal(all(".t-code__head")[1]?.textContent, "2 rows");
});

test("code selected by hand keeps its indents and blank lines", async () => {
  const code = "def a():\n\tb = 1\n\n\n    return b";
  await openWith(exchange("Hi", `\`\`\`py\n${code}\n\`\`\``));
  getSelection()?.selectAllChildren(all("pre")[0]!);
  assert.equal(getSelection()?.toString().trimEnd(), code);
  getSelection()?.removeAllRanges();
});

test("one row per line holds for the one block, while it grows and when it is drawn again", async () => {
  const chatId = await openWith([]);
  const turn = await ask(chatId);
  const scrolls = (at = 0) => all("pre")[at]!.scrollWidth > all("pre")[at]!.clientWidth;
  const [start, rest] = [`\`\`\`\n${"word ".repeat(100)}`, "\nmore\n```"];
  turn.stream(start);
  await atRest();
  assert.equal(scrolls(), false);

  await person.click(labelled("Show long lines on one row"));
  turn.stream(rest);
  await atRest();
  assert.equal(scrolls(), true);
  const longer = `\n\n${start}${rest.replace("more", "more and more")}`;
  turn.end(start + rest + longer);
  await atRest();
  assert.deepEqual([scrolls(), scrolls(1)], [true, false]);

  await person.click(labelled("Wrap long lines"));
  assert.equal(scrolls(), false);
  redraw.chat(chatId);
  redraw.now();
  assert.equal(scrolls(), false);
});

test("an answer that came in pieces is the very one that is saved", async () => {
  const turn = await ask(await openWith([]));
  for (const piece of LONG_ANSWER.match(/.{1,83}/gs)!) {
    turn.stream(piece);
    for (let frames = 0; frames < 4; frames++) await frame();
  }
  await atRest();
  await until(() => !all(".agent-stream-fresh").length);
  const drawn = () =>
    all(".agent-msg-text").map(({ innerHTML, offsetHeight }) => ({ innerHTML, offsetHeight }));
  const streamed = drawn();

  turn.end(LONG_ANSWER);
  await until(() => all(".agent-turn-footer").length);
  await atRest();
  assert.deepEqual(drawn(), streamed);
});
