/*
 * Runs sample log lines through `sanitizeLog` and compares the whole result, so the cases check
 * both what is removed and what must stay.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sanitizeLog } from "./scrubbing.ts";

test("a log loses names, secrets and the user's words, and keeps the rest", () => {
  // Some results show the order of the rules: the Bearer rule hides the token first, then the
  // Authorization rule takes the word "Bearer" for the value, hence two marks. A run of 32 letters
  // and digits is hidden, but 40 letters without a digit stay.
  const cases: [line: string, scrubbed: string][] = [
    ["open /srv/ada/x.txt and /Users/bob/y", "open <HOME>/x.txt and <HOME>/y"],
    [String.raw`"c:\\users\\ada\\x" C:/Users/ada/x`, String.raw`"<HOME>\\x" <HOME>/x`],
    ["Authorization: Bearer abc.def==", "Authorization=<REDACTED> <REDACTED>"],
    ["db_password=hunter2; CLIENT_SECRET: 'a b'", "db_password=<REDACTED>; CLIENT_SECRET=<REDACTED>"],
    ['{"password":"two words","user":"x"}', '{"password=<REDACTED>,"user":"x"}'],
    ["https://ada:pw@example.com/a?code=123&x=1", "https://<REDACTED>@example.com/a?code=<REDACTED>&x=1"],
    ["eyJhbGciOiJI.eyJzdWIiOiIx.c2lnbmF0dXJl", "<REDACTED_TOKEN>"],
    [`${"a1".repeat(16)} ${"a".repeat(40)}`, `<REDACTED_TOKEN> ${"a".repeat(40)}`],
    ["2026-01-01T00:00:00.000Z transcript_id=4", "2026-01-01T00:00:00.000Z transcript_id=4"],
    ['one\r\nClipboard text: hello\n[learn] Ada\n{"transcript":"hello"}\ntwo', "one\ntwo"],
  ];
  // The home folder given here lies outside `/Users` and `/home`, so the first case needs the
  // literal replacement as well as the pattern.
  for (const [line, scrubbed] of cases) assert.equal(sanitizeLog(line, "/srv/ada"), scrubbed);
});
