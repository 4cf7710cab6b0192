import assert from "node:assert/strict";
import { test } from "node:test";
import { normalizeStack, sanitizeLog, sanitizeString, sanitizeValue, withoutTokens } from "./scrubbing.ts";

const PLACES = { home: "/srv/ada", app: "/srv/ada/tamsel/build" };

test("a log loses names, secrets and the user's words, and keeps the rest", () => {
  const cases: [line: string, scrubbed: string][] = [
    ["open /srv/ada/x.txt and /Users/bob/y", "open <HOME>/<PATH> and <HOME>/<PATH>"],
    ["ENOENT: no such file, open '/tmp/my diary/May 4.md'", "ENOENT: no such file, open '/<PATH>'"],
    ["open '/srv/ada/Bob's diary/May.md' -> '/tmp/a/b'", "open '<HOME>/<PATH>' -> '/<PATH>'"],
    ["cwd=/media/My Drive/plans/next (3 files), pid 7", "cwd=<PATH> (3 files), pid 7"],
    ["fatal: a branch named 'wedding' already exists", "fatal: a branch named '<REDACTED>' already exists"],
    ["in:/srv/plans ~/my plans/x /srv/adam/y", "in:<PATH> <HOME>/<PATH> <HOME>/<PATH>"],
    ["cwd C:/Users/Bob Ross/plans/x", "cwd <HOME>/<PATH>"],
    ["spawn /usr/bin/git ENOENT", "spawn /usr/bin/git ENOENT"],
    ["[auth] /auth/refresh failed: HTTP 503", "[auth] /auth/refresh failed: HTTP 503"],
    ["at run (file:///srv/ada/tamsel/build/app.js:3:7)", "at run (file://<APP>/app.js:3:7)"],
    ["at run (file:///srv/ada/other/x.js:3:7)", "at run (file://<HOME>/<PATH>)"],
    [String.raw`"c:\\users\\ada\\x" D:\plans\x`, '"<HOME>/<PATH>" <PATH>'],
    [String.raw`open \\nas\plans\x.txt, {"at":"\\\\nas\\plans"}`, 'open <PATH>, {"at":"/<PATH>"}'],
    [
      `Unexpected token 'm', "my words" is not valid JSON`,
      "Unexpected token 'm', <REDACTED> is not valid JSON",
    ],
    ["Authorization: Bearer abc.def==", "Authorization=<REDACTED> <REDACTED>"],
    ["db_password=hunter2; CLIENT_SECRET: 'a b'", "db_password=<REDACTED>; CLIENT_SECRET=<REDACTED>"],
    ["NPM_TOKEN=ab12 from bob.ross@example.com", "NPM_TOKEN=<REDACTED> from <REDACTED>@example.com"],
    ['{"password":"two words","user":"x"}', '{"password=<REDACTED>,"user":"x"}'],
    ["https://ada:pw@example.com/a?code=123&x=1", "https://<REDACTED>@example.com/a?code=<REDACTED>&x=1"],
    ["eyJhbGciOiJI.eyJzdWIiOiIx.c2lnbmF0dXJl", "<REDACTED_TOKEN>"],
    [`${"a1".repeat(16)} ${"a".repeat(40)}`, `<REDACTED_TOKEN> ${"a".repeat(40)}`],
    ["2026-01-01T00:00:00.000Z transcript_id=4", "2026-01-01T00:00:00.000Z transcript_id=4"],
    ['one\r\nClipboard text: hello\n[learn] Ada\n{"transcript":"hello"}\ntwo', "one\ntwo"],
  ];
  for (const [line, scrubbed] of cases) assert.equal(sanitizeLog(line, PLACES), scrubbed);
});

test("tokens of every make go, and the names that make a stack worth reading stay", () => {
  // Put together here, so that no scanner takes them for lost ones.
  const tokens = [
    `glpat-${"xY3_k9".repeat(3)}ab`,
    `sk_${"live"}_${"4eC39HqLyjWDarjtT1zdp7dc"}`,
    `AKIA${"IOSFODNN7EXAMPLE"}`,
    "Hq3tVb9ZkLw2Xr7NcYp5Gd8M",
    "r4vwmnZaPwrHtkXNeqvlpdyR",
    `hf_${"qWkRtzmoPlaNebstuVxyGhjk"}loremipsum`,
    `MTk4NjIyNDgzNDcxOTI1MjQ4.Cl2FMQ.${"ZnCjm1XVW7vRze4b7Cq4se7kKWs"}`,
  ];
  for (const token of tokens) {
    const left = sanitizeString(`failed with ${token}, see`, PLACES);
    assert.ok(left.includes("<REDACTED_TOKEN>"), left);
    assert.ok(
      token.split(".").every((part) => part.length < 20 || !left.includes(part)),
      left,
    );
  }
  const places = { home: "/home/Zoë Ross", app: "/home/Zoë Ross/My Apps/tamsel/build" };
  for (const [frame, clean] of [
    // Call stacks as the built app prints them.
    [
      "at t (https://app.tamsel.invalid/dashboard/chunk-265NG6SO.chunk.js:1:52344)",
      "at t (<APP>/dashboard/chunk-265NG6SO.chunk.js:1:52344)",
    ],
    [
      "at https://app.tamsel.invalid/dashboard/agent-dashboard-7K2PQ4XZ.chunk.js:1:9",
      "at <APP>/dashboard/agent-dashboard-7K2PQ4XZ.chunk.js:1:9",
    ],
    [
      "at run (file:///home/Zo%C3%AB%20Ross/My%20Apps/tamsel/build/chunk-2A5CYDHP.chunk.js:3:7)",
      "at run (file://<APP>/chunk-2A5CYDHP.chunk.js:3:7)",
    ],
    [
      "at ChatPersistence.toUTF8StringOfEveryChat2 (node:internal/x)",
      "at ChatPersistence.toUTF8StringOfEveryChat2 (node:internal/x)",
    ],
  ] as const)
    assert.equal(sanitizeString(frame, places), clean);
});

test("a lesson keeps paths, and the names that only begin like a token", () => {
  for (const lesson of [
    "Call hf_hub_download before db_test_connection_pool, and install sk-learn-contrib",
    "The keys stand in /usr/share/X11/xkb/symbols/nokia_vndr/su-8w",
  ])
    assert.equal(withoutTokens(lesson), lesson);
  assert.equal(withoutTokens(`${"wJalrXUtnFEMI"}/K7MDENG/bPxRfiCYEXAMPLEKEY`), "<REDACTED_TOKEN>");
});

test("what a parser quotes goes too when it runs over several lines", () => {
  try {
    JSON.parse("my\nown words");
    assert.fail("it is no JSON");
  } catch (error) {
    const { message, stack } = sanitizeValue(error, PLACES) as Error;
    assert.doesNotMatch(message + stack, /own words/);
  }
});

test("a long text holds nobody up, whatever it is made of", () => {
  const startedAt = performance.now();
  for (const piece of ["a1", "/", "'/", '"', '{"a":1},', "password", "://a", "a@", "<HOME> a", "\\"])
    sanitizeString(`'/${piece.repeat(65_536 / piece.length)}`, PLACES);
  // A rule that looks at such a text again from each of its places takes minutes.
  assert.ok(performance.now() - startedAt < 10_000);
});

test("a record keeps its shape within bounds, and private fields lose their value", () => {
  const shared = { a: 1 };
  const deep = { 1: { 2: { 3: { 4: { 5: { 6: {} } } } } } };
  const record = {
    clipboardText: "mine",
    ENV: { A: "b" },
    envVars: 2,
    count: Number.NaN,
    run() {},
    list: Array.from({ length: 150 }, () => 0),
    one: shared,
    two: shared,
    deep,
    error: new TypeError("open '/tmp/mine/x'"),
  };
  const {
    error,
    list,
    deep: cut,
    ...clean
  } = sanitizeValue(record, PLACES) as {
    error: Error;
    list: unknown[];
    deep: unknown;
  };
  assert.deepEqual(clean, {
    clipboardText: "<REDACTED_PRIVATE_FIELD>",
    ENV: "<REDACTED_PRIVATE_FIELD>",
    envVars: 2,
    count: null,
    run: "[TRUNCATED]",
    one: { a: 1 },
    two: "[CIRCULAR]",
  });
  assert.deepEqual([list.length, error.name, error.message], [100, "TypeError", "open '/<PATH>'"]);
  assert.match(JSON.stringify(cut), /\[TRUNCATED\]/);
});

test("an error is known again in another build", () => {
  const stack = (line: number) =>
    `Error\n    at run (<APP>/main:${line}:7)\n    at x (<APP>/chunk-2A5CYD${(line % 90) + 10}.chunk.js:3:1)\n    at file:${line}:5\n0x${line}f`;
  assert.equal(normalizeStack(stack(12)), normalizeStack(stack(340)));
  assert.match(normalizeStack(stack(1)), /at run \(<APP>\/main:#:#\)/);
});
