import { openAgentsView, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { timedTest } from "../../../design/page.fixture.ts";
import { type RadioPhase, RadioPlayer } from "./player.ts";
import { playlist } from "./stations.ts";

/** An audio element that fetches nothing. */
function stillAudio() {
  const audio = Object.assign(new EventTarget(), {
    src: "",
    currentTime: 0,
    play: async () => {},
    pause() {},
    load() {},
    removeAttribute: () => Object.assign(audio, { src: "" }),
  });
  return audio;
}

function startRadio() {
  const audio = stillAudio();
  const phases: RadioPhase[] = [];
  const player = new RadioPlayer(audio as never, (phase) => phases.push(phase));
  player.toggle();
  return {
    audio,
    player,
    report: (type: string) => audio.dispatchEvent(new Event(type)),
    now: () => [phases.at(-1), playlist().indexOf(audio.src)],
  };
}

timedTest("a silent or frozen stream is left, and a stall that passes changes nothing", async (turn) => {
  const { audio, report, now } = startRadio();
  await turn(8000);
  assert.deepEqual(now(), ["loading", 1]);
  report("playing");
  report("waiting");
  audio.currentTime = 1;
  report("timeupdate");
  await turn(8000);
  assert.deepEqual(now(), ["playing", 1]);
  report("stalled");
  report("timeupdate");
  await turn(6000);
  assert.deepEqual(now(), ["loading", 2]);
});

timedTest(
  "when every stream has failed the radio stops, and a stopped one is not woken by a late error",
  async (turn) => {
    const { player, report, now } = startRadio();
    for (const _ of playlist()) report("error");
    assert.deepEqual(now(), ["error", -1]);
    player.toggle();
    assert.deepEqual(now(), ["loading", 0]);
    player.toggle();
    report("error");
    await turn(8000);
    assert.deepEqual(now(), ["stopped", -1]);
  },
);

test("a radio that no station answers says so", async () => {
  await openAgentsView();
  const audio = stillAudio();
  const { Audio } = window;
  window.Audio = new Proxy(Audio, { construct: () => audio });
  await person.click(document.querySelector("#agentCrumbRadio")!);
  await until(() => audio.src);
  window.Audio = Audio;
  for (const _ of playlist()) audio.dispatchEvent(new Event("error"));
  assert.match(toastText(), /^No radio station answers/);
});
