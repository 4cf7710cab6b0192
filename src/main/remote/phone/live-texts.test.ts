import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatNews } from "../../../common/contract/records/chat-event.ts";
import { createLiveTexts } from "./live-texts.ts";

function openLive() {
  const live = createLiveTexts();
  const tell = (...news: ChatNews[]) => {
    for (const each of news) live.publish({ chatId: "c", ...each });
  };
  const write = (text: string) => tell({ kind: "delta", channel: "text", text });
  const save = (text: string) =>
    tell({ kind: "message", message: { id: "m", role: "assistant", kind: "text", text, at: 1 } });
  return { live, tell, write, save };
}

test("what is saved already isn't live any more, and a phone that saw it live gets the next words after it", () => {
  const { live, write, save, tell } = openLive();
  write("Looking.");
  const early = live.follow("c");
  assert.deepEqual([live.deltaFor(early)?.reset, early.shown], [true, "Looking."]);
  save("Looking.");
  tell({ kind: "delta", channel: "thinking", text: "hm" });
  assert.deepEqual(live.live("c"), { text: "", activity: "Thinking" });
  write("Found it.");
  assert.deepEqual(live.live("c"), { text: "Found it.", activity: "Writing response" });
  assert.equal(live.deltaFor(early)?.append, "\n\nFound it.");
});

test("a phone is sent the whole text anew when it missed some, when earlier words changed, and at the end", () => {
  const { live, write, tell } = openLive();
  write("a");
  const phone = live.follow("c");
  live.deltaFor(phone);
  write("b".repeat(9000));
  assert.deepEqual([live.deltaFor(phone)?.reset, phone.shown.length], [true, 8000]);
  write("c");
  assert.equal(live.deltaFor(phone)?.append, "c");
  phone.shown = "other words";
  assert.equal(live.deltaFor(phone)?.reset, true);
  tell({ kind: "turn-end", ok: true });
  assert.deepEqual(live.deltaFor(phone), {
    chatId: "c",
    activity: "",
    seq: 4,
    reset: true,
    text: "",
    done: true,
  });
});
