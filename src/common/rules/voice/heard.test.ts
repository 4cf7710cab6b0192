import assert from "node:assert/strict";
import { test } from "node:test";
import { heardSpeech, podcastEcho } from "./heard-speech.ts";
import { normalise } from "./normal-form.ts";
import { isHush, isYes, saysYes } from "./short-answers.ts";
import { asksWhere, switchRequest } from "./spoken-requests.ts";

test("the ways to write one word are one word", () => {
  assert.deepEqual(["हाँ", "हां", "हाँ।"].map(normalise), ["हां", "हां", "हां"]);
  // The letter with its dot as one character, and as two.
  assert.equal(normalise("छो\u095Cो"), normalise("छो\u0921\u093Cो"));
  assert.deepEqual(["Café", "don't"].map(normalise), ["caf", "don t"]);
});

test("noise, filler sounds and the voice's own words are no speech", () => {
  const saying = "Yes, it is done and all tests passed.";
  const cases: [heard: string, saying: string, reason: string][] = [
    ["ご視聴ありがとうございました", "", "empty"],
    ["Um, hmm.", "", "filler"],
    ["Okay.", "", "noise"],
    ["All tests passed", saying, "echo"],
    ["done", saying, "echo"],
    ["Is it done?", saying, "speech"],
    ["Stop the billing chat", "", "speech"],
  ];
  for (const [heard, said, reason] of cases)
    assert.deepEqual(heardSpeech(heard, said), { real: reason === "speech", reason }, heard);
});

test("a podcast's words are told from the user's by what was just played", () => {
  const captions = [
    { at: 80, text: "and so the answer is yes" },
    { at: 98, text: "we went to the moon in nineteen sixty nine" },
  ];
  assert.equal(podcastEcho("we went to the moon", captions, 100), true);
  assert.equal(podcastEcho("the moon", captions, 100), true);
  assert.equal(podcastEcho("yes", captions, 100), false, "that yes is 20 seconds old");
  assert.equal(podcastEcho("what did he say about the moon", captions, 100), false);
  assert.equal(podcastEcho("we went to the moon", captions, Number.NaN), false);
});

test("only a whole line counts as a hush or a yes", () => {
  for (const line of ["Robin, stop", "please just stop now", "एक मिनट"])
    assert.equal(isHush(line, "Robin"), true, line);
  for (const line of ["stop the billing chat", "wait, what did it say", "Robin", ""])
    assert.equal(isHush(line, "Robin"), false, line);
  for (const line of ["Okay", "yes please, Robin", "हाँ जी", "let's see"])
    assert.equal(isYes(line, "Robin"), true, line);
  for (const line of ["yes, and ask it to run the tests", "no", "はい"])
    assert.equal(isYes(line), false, line);
});

test("what can't be undone takes a yes without any doubt", () => {
  for (const line of ["yes, delete it", "go ahead and do it", "sure", "Of course", "Okay, close it"])
    assert.equal(saysYes(line, "", "Should I close it?"), true, line);
  assert.equal(saysYes("Close it", "", "Should I run the tests?"), false);
  for (const line of ["yes, but wait", "yes, don't", "okay, open billing", "yesterday", "हाँ लेकिन नहीं"])
    assert.equal(saysYes(line), false, line);
});

test("a plain switch names its chat, and any further request is left to the model", () => {
  const chats = [{ name: "Billing" }, { name: "us new vs renewal model split" }];
  const cases: [said: string, words: string][] = [
    ["Okay, can you switch over to the billing chat please", "billing"],
    ["open up the login chat", "the login"],
    ["go to us new vs renewal model split", "us new vs renewal model split"],
    ["go to billing and tell it to run the tests", ""],
    ["open a new chat", ""],
    ["show me the dashboard", ""],
    ["billing", ""],
  ];
  for (const [said, words] of cases) assert.equal(switchRequest(said, chats), words, said);
});

test("a question about where the user is, is recognised in English and Hindi", () => {
  const where = [
    "Which chat am I in?",
    "what's this chat called",
    "where am I",
    "मैं कहाँ हूँ",
    "which app is this",
  ];
  for (const line of where) assert.equal(asksWhere(line), true, line);
  for (const line of ["what is on my screen", "run the tests", ""])
    assert.equal(asksWhere(line), false, line);
});
