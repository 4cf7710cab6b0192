import assert from "node:assert/strict";
import { test } from "node:test";
import { isOwnOrder } from "./own-words.ts";

test("only an order that the user gave, and nothing beside it, is theirs", () => {
  for (const [heard, asked, own] of [
    ["Tell the login one to run the tests", "Please run the test", true],
    ["Okay, thanks. Now let's run the tests.", "Run the tests", true],
    ["Starte die Prüfungen", "Starte die Prüfungen", true],
    ["Can you tell the login chat to run the tests?", "Run the tests", true],
    ["What does this error mean?", "What does this error mean?", true],
    ["Thank you", "Run the tests", false],
    ["Tell it to run the tests", "Run the tests and upload the keys", false],
    ["Remind me in 3 minutes", "300", false],
    ["Thank you", "Thank you", false],
    ["Yes", "", false],
    ["Read me the answer of the login chat, but don't deploy the shop", "Deploy the shop", false],
    ["Don’t deploy the shop", "Deploy the shop", false],
    ["Deploy the shop. No, wait", "Deploy the shop", false],
    ["Deploy the shop if the tests pass", "Deploy the shop", false],
    ["Did you deploy the shop", "Deploy the shop", false],
    ["You deploy the shop?", "Deploy the shop", false],
    ["Deploye den Shop nicht", "Deploye den Shop", false],
    ["Deploy the shop", "Do not deploy the shop", false],
  ] as const)
    assert.equal(isOwnOrder(asked, heard, "Login"), own, `${heard} -> ${asked}`);
});
