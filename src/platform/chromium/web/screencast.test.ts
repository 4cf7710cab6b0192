import assert from "node:assert/strict";
import test from "node:test";
import type { ViewFrame } from "../../web-view.ts";
import type { Parameters, Session } from "../devtools.ts";
import { createScreencast } from "./screencast.ts";

test("only heavy motion is sent with loss, until it ends", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  t.mock.method(performance, "now", () => 0);
  const formats: unknown[] = [];
  const drawn: string[] = [];
  let emit = (_: Parameters) => {};
  const session: Session = {
    id: "",
    send: async (method, parameters) => method === "Page.startScreencast" && formats.push(parameters?.format),
    on(_, listener) {
      emit = listener;
      return () => {};
    },
  };
  const see = (picture: string) => emit({ data: Buffer.from(picture), metadata: {} });
  const draw = ({ picture }: ViewFrame) => void drawn.push(picture.toString().slice(0, 7));
  const screencast = createScreencast(session, false);
  screencast.start(draw);

  for (const picture of "aabcd") see(picture);
  assert.deepEqual(formats, ["png"]);
  see("a photo".repeat(100_000));
  t.mock.timers.tick(1000);
  see("sharp");
  t.mock.timers.tick(1000);
  assert.deepEqual(formats, ["png", "jpeg", "png"]);

  screencast.stop();
  see("unseen");
  screencast.start(draw);
  assert.deepEqual(drawn, ["a", "b", "c", "d", "a photo", "sharp", "sharp"]);
});
