import assert from "node:assert/strict";
import { test } from "node:test";
import { MASK, maskSecrets } from "./mask-secrets.ts";

/** Made of two pieces, so that no scanner takes them for real ones. */
const key = (start: string, length: number) => start + "a1B2".repeat(length / 4);

test("a terminal's lines lose their keys and keep what else they say", () => {
  const cases: [line: string, shown: string][] = [
    ["PORT=3000 npm start", "PORT=3000 npm start"],
    [`export API_KEY=${key("", 40)}`, `export API_KEY=${MASK}`],
    ['{ "apiToken": "two words" }', `{ "apiToken": ${MASK} }`],
    [`Authorization: Bearer ${key("", 20)}`, `Authorization: ${MASK}`],
    [`using ${key("sk-", 16)} and ${key("ghp_", 12)}`, `using ${MASK} and ${MASK}`],
    [`${key("AKIA", 16).toUpperCase()} ok`, `${MASK} ok`],
    ["postgres://sam:hunter2@db/shop", `postgres://sam:${MASK}@db/shop`],
    ["redis://:hunter2@cache", `redis://:${MASK}@cache`],
    [`commit ${key("", 40)}`, `commit ${MASK}`],
    ["Compiled 12 files in 3 s", "Compiled 12 files in 3 s"],
  ];
  for (const [line, shown] of cases) assert.equal(maskSecrets(line), shown, line);
});
