import assert from "node:assert/strict";
import test from "node:test";
import { hasChoices, rewriteChoices, withoutChoices } from "./agent-choices.ts";
import { foldersNamedIn, looksLikePath, pathsPrintedIn, plainNamesIn } from "./file-names.ts";
import { readInline } from "./inline-marks.ts";
import { asksYesOrNo } from "./quick-replies.ts";
import { readSourceBlock } from "./sources.ts";

test("a file's name is told from symbols, versions and addresses", () => {
  const texts = [
    "a.ts:12-40",
    "src/app",
    "MAX_SIZE",
    "run()",
    "1.29",
    "src/",
    "src/.../a.ts",
    "--flag",
    "a b.md",
    "items[0].name",
    "app/[id]/a.ts",
  ];
  assert.deepEqual(texts.filter(looksLikePath), ["a.ts:12-40", "src/app", "app/[id]/a.ts"]);
  const sentence =
    "See cart.test.ts, (~/x/b.md) हिन्दी.md v1.29, ada@shop.com and https://x.org/a.html or ../c.py, e.g.";
  assert.deepEqual(
    plainNamesIn(sentence).map(({ name }) => name),
    ["cart.test.ts", "~/x/b.md", "हिन्दी.md", "../c.py"],
  );
});

test("a path that an agent prints in a terminal is told from figures, and from the next one", () => {
  const printed = {
    "done at 1.29 AM by version 2.1.261, build 3.5.1-beta": [],
    "Edited src/app/main.rs, ../lib/util.py:42 and archive.tar.gz": [
      "src/app/main.rs",
      "../lib/util.py",
      "archive.tar.gz",
    ],
    "file.c in /tmp or ~/code, not in /usr/local/bin": ["/usr/local/bin"],
    "● Write(docs/my plan.md)": ["docs/my plan.md"],
    "/home/jürgen/a.ts:12 and Größe.ts, 保存到/tmp/b.md中": ["/home/jürgen/a.ts", "Größe.ts", "/tmp/b.md"],
  };
  for (const [line, paths] of Object.entries(printed))
    assert.deepEqual(
      pathsPrintedIn(line).map(({ path }) => path),
      paths,
    );
});

test("an address ends where its sentence goes on", () => {
  for (const [text, address] of [
    ["See https://en.wikipedia.org/wiki/Moore's_law.", "https://en.wikipedia.org/wiki/Moore's_law"],
    [
      "the page https://fr.wikipedia.org/wiki/L'%C3%89tranger",
      "https://fr.wikipedia.org/wiki/L'%C3%89tranger",
    ],
    ["open 'https://a.org/x' now", "https://a.org/x"],
    ["['https://a.org','https://b.org']", "https://a.org"],
    ["https://a.org's docs", "https://a.org"],
  ] as const) {
    const found = readInline(text).find((part) => typeof part === "object" && "address" in part);
    assert.deepEqual(found, { kind: "address", address, bracketed: false });
  }
});

test("an answer names at most eight folders", () => {
  assert.deepEqual(foldersNamedIn("In `/tmp/out/`, ~/Desktop/a.png, /tmp, https://x.org/a/b and /tmp/out."), [
    "/tmp/out",
    "~/Desktop",
  ]);
  assert.deepEqual(foldersNamedIn("In /home/jürgen/Entwürfe: a.md. 在/tmp, /home/ada/отчёты中"), [
    "/home/jürgen/Entwürfe",
    "/home/ada/отчёты",
  ]);
  assert.equal(foldersNamedIn([..."abcdefghi"].map((name) => `/tmp/${name}`).join(" ")).length, 8);
});

test("only a list of sources that ends the answer is lifted", () => {
  const cases: [string, string[] | undefined][] = [
    [
      "**Sources:**\n- [**Docs**](https://a.org/x_(y)).\n- www.b.org:8080/z\n- https://a.org/x_(y",
      ["web Docs", "web b.org:8080", "web a.org"],
    ],
    [
      "## Sources\n1. `src/cart.py:12`, lines 12 and 14\n2. [](<my docs/a.pdf>)\n3. src/cart.py:12",
      ["code cart.py", "doc a.pdf"],
    ],
    ["Source: mailto:ada@shop.com", ["web ada@shop.com"]],
    ["Sources:\n- https://bank.com@evil.org/\n- [half", ["web evil.org"]],
    ["Sources:\n- https://a.org\n-", ["web a.org"]],
    ["Sources:\n- **Node docs**: https://a.org.\n- [half a lab", ["web Node docs"]],
    ["Sources:\n- **[A](https://a.org)**\n- [B](https://b.o", ["web A", "web b.o"]],
    ["Sources:\n- hearsay\n- https://a.org", undefined],
    ["Source: `src/cart.ts`, line 12 rounds each line too early.", undefined],
    ["Sources:\n- `src/tax.ts` must not be deployed yet\n- https://a.org", undefined],
    ["Sources:\n- https://a.org\n- Run the migration first.", undefined],
    ["Sources:\n- [计税](https://a.org)不要部署", undefined],
    ["## Sources\n- https://a.org\n\nMore words.", undefined],
    ["## Source maps\n- dist/a.js.map", undefined],
    ["Sources say https://a.org", undefined],
    ["```\nSources:\n- https://a.org", undefined],
    ["Sources:", undefined],
  ];
  for (const [ending, chips] of cases) {
    const block = readSourceBlock(`Body\n${ending}`, true);
    assert.deepEqual(
      block?.sources.map(({ kind, text }) => `${kind} ${text}`),
      chips,
      ending,
    );
    assert.equal(block?.body, chips && "Body");
  }
  for (const last of ["`src/cart.ts` overflows", "unproven"]) {
    const text = `Sources:\n- https://a.org\n- ${last}`;
    assert.ok(readSourceBlock(text, true), "it may become a name");
    assert.equal(readSourceBlock(text, false), null, last);
  }
});

test("rewriting options leaves code as it was written", () => {
  const code = "```py\na\n\n\n\nb\n```";
  const text = `${code}\n\n\n\`\`\`choices\n["__init__.py"]\n\`\`\`\n\n\nEnd`;
  assert.equal(rewriteChoices(text), `${code}\n\n1. __init__.py\n\nEnd`);
  assert.equal(withoutChoices(text), `${code}\n\nEnd`);
  assert.deepEqual([text, "```choices\n[1]\n```", '````md\n```choices\n["a"]\n```\n````'].map(hasChoices), [
    true,
    false,
    false,
  ]);
});

test("only a closing question that a yes answers counts", () => {
  const asked = [
    "Done. So, shall I go ahead?",
    "Should I use A or B?",
    "What would you like?",
    "Shall I? Fine.",
    "Island next?",
  ];
  assert.deepEqual(asked.filter(asksYesOrNo), [asked[0]]);
});
