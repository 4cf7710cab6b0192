import assert from "node:assert/strict";
import { test } from "node:test";
import { sanitizeChat, sanitizeMessage, sanitizeText } from "./agent-output.ts";

const cite = (payload: string) => `:codex-file-citation[Report]{${payload}}`;

test("a directive becomes words a user can read", () => {
  for (const [text, clean] of [
    [`See ${cite('path="/tmp/out/report.md"')}.`, "See [report.md](/tmp/out/report.md)."],
    [cite(String.raw`line=2 path = 'C:\\out\\[a].md'`), String.raw`[a.md](C:\out\[a].md)`],
    [cite('path="/tmp/my (1).md"'), "`/tmp/my (1).md`"],
    [cite('path="/"'), "[/](/)"],
    [cite('filepath="/a"'), "Report"],
    [':CODEX-Run[Run [all] \\] tests]{cmd="a}b" nested={x}} now', "Run [all] ] tests now"],
    [":codex-note and more", " and more"],
  ]) {
    assert.equal(sanitizeText(text), clean);
  }
});

test("once the text is final, a damaged directive loses its marker and none of the words after it", () => {
  for (const [text, clean] of [
    ["Use :codex- as the prefix.", "Use  as the prefix."],
    [":codex-run[Don't] then go on :codex-run[twice]{}", "[Don't] then go on twice"],
    ["Open :codex-run{never closed", "Open {never closed"],
  ]) {
    assert.equal(sanitizeText(text), clean);
  }
});

test("code stays as written", () => {
  for (const text of [
    "`:codex-a[b]{c}`",
    "``a ` :codex-a[b]``",
    "````\n```\n:codex-a[b]\n-\n````",
    "~~~\n```\n1.\n",
    "1. a\n   - b\n     ```js\n     /**\n      *\n      */\n     ```",
    "- ```diff\n  +\n  ```",
  ]) {
    assert.equal(sanitizeText(text), text);
  }
  assert.equal(sanitizeText("```\n-\n```\n:codex-a[b] ` :codex-a[c]"), "```\n-\n```\nb ` c");
});

test("a list marker alone on its line goes, but a number may be an answer", () => {
  assert.equal(sanitizeText("a\n - \n1. :codex-x{}\n- :codex-x{}\n- b"), "a\n\n\n\n- b");
  assert.equal(sanitizeText("1. a\n2.\n\n3.\n"), "1. a\n\n\n\n");
  for (const text of [
    "42.\n",
    "How many rows are left:\n1024.",
    "It took\n12)\n\nThat is all.",
    "-",
    "2.\n3.",
  ])
    assert.equal(sanitizeText(text), text);
  assert.equal(sanitizeText("Steps:\n1.", { streaming: true }), "Steps:\n");
});

test("no marker flashes while a text arrives, and a line that has ended keeps its colon", () => {
  const text = `Steps:\nSee ${cite('path="/a/b.md"')} now`;
  for (let end = "Steps:\nSee ".length; end <= text.length; end++) {
    assert.match(
      sanitizeText(text.slice(0, end), { streaming: true }),
      /^Steps:\nSee (Report|\[b\.md\]\(\/a\/b\.md\)[ now]*)?$/,
    );
  }
});

test("what needs no cleaning comes back as the same record", () => {
  const own = { role: "user", text: ":codex-a[b]" };
  const clean = { role: "assistant", text: "Fine." };
  const dirty = { role: "assistant", text: ":codex-a[b]" };
  const chat = { messages: [own, clean], rewound: [{ messages: [clean] }] };
  assert.equal(sanitizeMessage(own), own);
  assert.equal(sanitizeChat(chat), chat);
  assert.equal(sanitizeChat(null), null);

  const cleaned = sanitizeChat({ ...chat, rewound: [...chat.rewound, { messages: [dirty] }] });
  assert.equal(cleaned.rewound[0], chat.rewound[0]);
  assert.deepEqual([cleaned.rewound[1]?.messages[0]?.text, dirty.text], ["b", ":codex-a[b]"]);
  assert.deepEqual(sanitizeChat({ messages: [dirty] }), { messages: [{ ...dirty, text: "b" }] });
});
