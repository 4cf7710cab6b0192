import { exchange } from "../../../../../../test/pages/agents/records.ts";
import { bridge, paneView } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test } from "../../../../../../test/pages/harness.ts";
import { h } from "../../../../design/elements.ts";
import { all, openWith } from "../../conversation/conversation.fixture.ts";
import { renderMarkdown } from "./blocks.ts";
import { HOSTILE_ANSWERS } from "./samples.fixture.ts";

const MOST_ELEMENTS = 100_000;

test("markup stays text in every kind of block", async () => {
  const markup = `<script>window.ran=1</script><img src=x onerror="window.ran=1">"><iframe srcdoc=a>`;
  const places = [
    "@",
    "# @",
    "- @",
    "> [!NOTE] @",
    "**@**",
    "`@`",
    "[@](https://a.b)",
    "```@\n@\n```",
    "@|a\n-|-\n@|b",
  ];
  const text = places.join("\n\n").replaceAll("@", markup);
  await openWith(exchange("Hi", text));

  assert.equal(all(".agent-msg-text")[0]!.textContent.split(markup).length, text.split(markup).length);
  assert.deepEqual(all("script, img, iframe, [onerror]"), []);
  assert.equal("ran" in window, false);
});

test("a link of any other scheme than web or mail is only its words", async () => {
  const targets = [
    "javascript:window.ran=1",
    "<\tJavaScript:alert(1)>",
    "data:text/html,a",
    "file:///etc/passwd",
    "//a.b",
    "vscode://a",
  ];
  await openWith(
    exchange("Hi", targets.map((target) => `[press](${target}) ![press](${target})`).join("\n")),
  );

  const words = all(".agent-msg-text p > *");
  assert.equal(words.length, 2 * targets.length);
  for (const word of words) await person.click(word);
  assert.deepEqual(all(".agent-msg-text :is([href], [src], [role=link])"), []);
  assert.deepEqual(bridge.calls("openUrl"), []);
  assert.equal("ran" in window, false);
});

// A text that hangs the page runs into this file's time limit. The bench holds each to a much closer one.
test("text made to stall the page is drawn to its end, with a bounded number of elements, inside the column", async () => {
  await openWith(exchange("Hi", "Hello"));
  const { column, scroller } = paneView();
  for (const [name, text] of HOSTILE_ANSWERS) {
    const block = column.appendChild(
      h("div", { class: "agent-msg-text" }, renderMarkdown(`${text}\n\nThe end`, "/w/shop")),
    );
    assert.ok(block.textContent.endsWith("The end"), `${name} lost its end`);
    assert.ok(block.querySelectorAll("*").length < MOST_ELEMENTS, `${name} made too many elements`);
    assert.equal(scroller.scrollWidth, scroller.clientWidth, name);
    block.remove();
    await frame();
  }
});
