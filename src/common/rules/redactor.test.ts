import assert from "node:assert/strict";
import test from "node:test";
import { seededRandom } from "../../../test/random.ts";
import { MASK, redactor } from "./redactor.ts";

test("every occurrence is masked as it is written, the longer secret whole, a short one not at all", () => {
  const redact = redactor(["secret", "top-secret-key", "a.*b$&", "short"]);
  assert.equal(
    redact("top-secret-key secretsecret a.*b$& a--b short"),
    `${MASK} ${MASK}${MASK} ${MASK} a--b short`,
  );
});

test("an input of thousands of levels is masked as far as real data goes", () => {
  const deep = JSON.parse(`${'{"a":'.repeat(5000)}1${"}".repeat(5000)}`);
  assert.match(JSON.stringify(redactor(["hunter22"]).deep({ text: "hunter22", deep })), /^\{"text":"•+/);
});

test("texts are masked however deep, in a copy, apart from the fields that are kept", () => {
  const eventWith = (word: string) => ({
    kind: "approval",
    card: { detail: `curl ${word}`, diffs: [{ lines: [`+${word}`, null, 7] }], id: { text: word } },
  });
  const event = eventWith("hunter22");
  assert.deepEqual(redactor(["hunter22", "approval"]).deep(event, new Set(["kind", "id"])), eventWith(MASK));
  assert.deepEqual(event, eventWith("hunter22"));
});

test("a stream holds back only what could begin a secret", () => {
  const stream = redactor(["sk-live-123"]).stream();
  const shown = ["The key: sk-", "live", "-123 and sk", "y, or sk-li"].map(stream.push);
  assert.deepEqual(
    [...shown, stream.flush(), stream.flush()],
    ["The key: ", "", `${MASK} and `, "sky, or ", "sk-li", ""],
  );
});

test("however a text is cut, its stream reads as the whole text masked", () => {
  // Few letters, so that secrets hold each other, overlap and repeat themselves.
  const secrets = ["ababab", "abababba", "bbaabb", "aaaaaa", "🙂ab🙂"];
  const redact = redactor(secrets);
  const { below, pick } = seededRandom(3);
  for (let round = 0; round < 2000; round++) {
    const text = Array.from({ length: below(10) }, () => pick([...secrets, "a", "b", "ab", " "])).join("");
    const stream = redact.stream();
    let shown = "";
    for (let at = 0; at < text.length; ) {
      const end = at + below(8);
      shown += stream.push(text.slice(at, end));
      at = end;
    }
    assert.equal(shown + stream.flush(), redact(text), text);
  }
});
