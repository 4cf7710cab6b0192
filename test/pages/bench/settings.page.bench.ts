import { control, openSettings } from "../../../src/pages/dashboard/settings/settings.fixture.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { frame, record, test } from "../harness.ts";

const FRAME_MS = 1000 / 60;

test("a key in the search of Settings", async () => {
  await openSettings("general", {
    platform: "darwin",
    features: { dictation: true, dictationOffered: true },
  });
  const field = control<HTMLInputElement>("Search settings");
  const times: number[] = [];
  for (const query of ["e", "agent", "text size", "keyboard", "the"]) {
    for (let length = 1; length <= query.length; length++) {
      await frame();
      const start = performance.now();
      field.value = query.slice(0, length);
      field.dispatchEvent(new Event("input"));
      document.body.getBoundingClientRect();
      times.push(performance.now() - start);
    }
  }
  const slow = percentile(times, 0.9);
  record({
    what: "A key in the search of Settings, with its layout (90th percentile)",
    measured: ms(slow),
    against: `one frame, ${ms(FRAME_MS)}`,
    holds: slow < FRAME_MS,
  });
});
