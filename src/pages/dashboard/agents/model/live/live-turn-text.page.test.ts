import { closing, said, tool, user } from "../../../../../../test/pages/agents/records.ts";
import { assert, test } from "../../../../../../test/pages/harness.ts";
import { liveTail, newLiveTurn, REPLY_ARRIVAL, type ShownMessage, STREAM_FADE } from "../work/live-turn.ts";
import { takeIntoStream } from "./live-turn-text.ts";

/** Plays what happens in a turn: a string is streamed, and a message is saved. */
function play(...happenings: (string | ShownMessage)[]) {
  const live = newLiveTurn("chat");
  for (const happening of happenings) {
    if (typeof happening === "string") live.text += happening;
    else takeIntoStream(live, happening);
  }
  return live;
}

test("steps cut the stream, and each saved block takes out only its own words", () => {
  const step = () => tool("Read", "a.ts");
  const cases: [happenings: (string | ShownMessage)[], text: string, marks: number[]][] = [
    [["One.", step(), step(), "Two."], "One.\n\nTwo.", [6, 6]],
    [["One.\n ", user("and this", { joined: true })], "One.\n ", [6]],
    [["One.", user("a new turn"), closing()], "One.", []],
    [["One.", step(), "Two.", step(), "Three", said("One.")], "Two.\n\nThree", [6]],
    [["One.", step(), "Two.", said("One."), said("Two.")], "", []],
    [["One. Two.", said("Something else")], "", []],
  ];
  for (const [happenings, text, marks] of cases) {
    const live = play(...happenings);
    assert.deepEqual([live.text, live.marks.map(({ at }) => at)], [text, marks]);
  }
});

test("a saved answer goes on with the entrance and the fade of the words it replaces", () => {
  const live = play("Hello there");
  const entrance = { at: 5 };
  Object.assign(live, { replyArrival: entrance, revealed: 8, fade: { shown: 8, parts: [] } });
  const saved: ShownMessage = said("Hello there");
  takeIntoStream(live, saved);
  assert.equal(saved[REPLY_ARRIVAL], entrance);
  assert.equal(saved[STREAM_FADE]?.shown, 8);
  assert.equal(live.revealed, 0);
});

test("a note that a step cut off hands its entrance to its own saved copy, once", () => {
  const live = play("First note");
  const entrance = { at: 5 };
  live.replyArrival = entrance;
  takeIntoStream(live, tool("Read", "a.ts"));
  live.text += "Second note";
  assert.equal(liveTail(live), "Second note");
  const [first, second]: ShownMessage[] = [said("First note"), said("Second note")];
  takeIntoStream(live, first!);
  takeIntoStream(live, second!);
  assert.equal(first![REPLY_ARRIVAL], entrance);
  assert.equal(second![REPLY_ARRIVAL], undefined, "never shown, so it makes its own");
});
