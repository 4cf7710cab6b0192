import assert from "node:assert/strict";
import test from "node:test";
import type { Parameters, Session } from "../devtools.ts";
import { createScreencast } from "./screencast.ts";

test("a slow viewer skips to the newest frame, and only heavy motion is sent with loss, until it ends", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  t.mock.method(performance, "now", () => 0);
  const formats: unknown[] = [];
  const sent: string[] = [];
  let emit = (_: Parameters) => {};
  const session: Session = {
    id: "",
    send: async (method, parameters) => method === "Page.startScreencast" && formats.push(parameters?.format),
    on(_, listener) {
      emit = listener;
      return () => {};
    },
  };
  const screencast = createScreencast(session, false);
  screencast.start(({ picture }) => sent.push(picture));

  for (const data of "aabcde") emit({ data, metadata: {} });
  assert.deepEqual(sent, ["a", "b"]);
  screencast.drawn();
  screencast.drawn();
  assert.deepEqual(sent, ["a", "b", "e"]);
  assert.deepEqual(formats, ["png"]);

  emit({ data: "a photo".repeat(100_000), metadata: {} });
  t.mock.timers.tick(1000);
  emit({ data: "e, sharp", metadata: {} });
  t.mock.timers.tick(1000);
  assert.deepEqual(formats, ["png", "jpeg", "png"]);
});
