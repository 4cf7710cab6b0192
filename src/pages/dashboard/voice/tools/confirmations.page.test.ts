import { assert, test } from "../../../../../test/pages/harness.ts";
import type { Exchange, TalkContext } from "../talk-tools.ts";
import { createConfirmations } from "./confirmations.ts";

/** A talk that contains only what `hear` says. */
function begin() {
  let time = 1_000_000;
  let heardAt = 0;
  let exchange: Exchange | null = null;
  const talk = {
    heardSince: (since: number) => heardAt > since,
    lastExchange: () => exchange,
  } as TalkContext;
  return {
    talk,
    confirmations: createConfirmations(() => time),
    pass: (ms: number) => {
      time += ms;
    },
    /** Wren asks, and the user answers. */
    hear(answer: string, asked = "Shall I?", request = "", askedAt = time + 500) {
      time += 1000;
      heardAt = time;
      exchange = { asked, askedAt, screenChatId: "2", answer, request, name: "Marin" };
      time += 1000;
    },
  };
}

test("a yes counts when the app heard it after the question, for that step, and once", () => {
  const { talk, confirmations, hear, pass } = begin();
  const allows = (key: string, claimed = true) => confirmations.allows("close", key, claimed, talk);
  hear("yes");
  assert.equal(allows("a"), false, "nobody had asked");
  assert.equal(allows("a"), false, "the model asks and confirms in one answer");
  hear("no, wait");
  assert.equal(allows("a"), false);
  hear("yes, close it");
  assert.equal(allows("b"), false, "that was about another chat");
  hear("yes please", "One moment", "", 1);
  assert.equal(allows("b"), false, "Wren had not asked yet");
  hear("yes, close it");
  assert.equal(allows("b"), true);
  assert.equal(allows("b"), false, "it is used up");
  hear("yes");
  pass(60_000);
  assert.equal(allows("b"), false, "too long ago");
});

test("a spoken yes deletes the chat that the question named, and no other", () => {
  const chats = [
    { id: "1", name: "Billing API" },
    { id: "2", name: "Billing UI" },
    { id: "3", name: "Login" },
  ];
  const cases: [
    asked: string,
    request: string,
    answer: string,
    target: string,
    named: boolean,
    heard: boolean,
  ][] = [
    ["Delete Login? It cannot be undone.", "", "yes", "3", true, true],
    ["Delete Login? It cannot be undone.", "", "yes", "1", true, false],
    ["Delete Login? It cannot be undone.", "", "hm, no", "3", true, false],
    ["Delete billing? It cannot be undone.", "", "yes", "1", true, false],
    ["Shall I delete it?", "delete the login chat", "go ahead", "3", true, true],
    ["Delete it? It cannot be undone.", "", "yes", "2", false, true],
    ["Delete it? It cannot be undone.", "", "yes", "2", true, false],
    // Since the question, the user has gone to another chat.
    ["Delete it? It cannot be undone.", "", "yes", "3", false, false],
    ["Open Login?", "", "yes", "3", true, false],
  ];
  for (const [asked, request, answer, target, named, heard] of cases) {
    const { talk, confirmations, hear } = begin();
    hear(answer, asked, request);
    const isHeard = () => confirmations.heardDelete(target, chats, named, talk);
    assert.equal(isHeard(), heard, `${asked} ${answer} -> ${target}`);
    assert.equal(isHeard(), false, "no yes deletes a second chat");
  }
});
