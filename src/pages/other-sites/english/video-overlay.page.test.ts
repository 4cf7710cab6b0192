/** On a player that is built like the site's, and whose time and captions the test sets. */
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { FromOverlay, OverlayState, WordEntry } from "../../../common/contract/records/english.ts";
import { sheetForOverlay } from "../../../main/english/overlay-sheet.ts";
import { h } from "../../design/elements.ts";
import { createCaptions } from "./captions.ts";
import { install } from "./video-overlay.ts";
import "./video-overlay.css";

const SENSE = { word: "spread", type: "verb", meaning: "Open out something folded.", example: "" };
const SPREAD_OUT: WordEntry = {
  word: "spread out",
  type: "phrasal verb",
  meaning: "Share the work over a longer time.",
  example: "Let\u2019s spread the chores out.",
  line: "They might spread the work out",
  videoId: "one",
  start: 62,
  at: Date.now(),
  ai: true,
  dict: SENSE,
};

let shadow: ShadowRoot;
const attach = Element.prototype.attachShadow;
Element.prototype.attachShadow = function (init) {
  shadow = attach.call(this, init);
  return shadow;
};

async function openPlayer({
  width = 960,
  history = [],
  theme = "tamsel",
}: Partial<OverlayState> & { width?: number } = {}) {
  const video = { paused: false, ended: false, seeking: false, currentTime: 60, readyState: 4, plays: 0 };
  const element = document.createElement("video");
  for (const name of ["paused", "ended", "seeking", "currentTime", "readyState"] as const)
    Object.defineProperty(element, name, {
      get: () => video[name],
      set: (value) => Object.assign(video, { [name]: value }),
    });
  element.play = async () => {
    video.plays++;
    video.paused = false;
  };
  const caption = h("span", { class: "caption-visual-line" });
  const captionsButton = h("button", { class: "ytp-subtitles-button", "aria-pressed": "false" }, "CC");
  captionsButton.onclick = () => {
    captionsButton.ariaPressed = String(captionsButton.ariaPressed === "false");
  };
  const player = h("div", { id: "movie_player" }, element, captionsButton, caption);
  player.style.cssText = `position: relative; width: ${width}px; height: ${width * 0.6}px; background: #456`;
  document.body.append(player);
  document.title = "(2) Baking - YouTube";
  window.history.replaceState(null, "", "/watch?v=one");

  const sent: FromOverlay[] = [];
  const css = await (await fetch(document.querySelector("link")!.href)).text();
  const state: OverlayState = { settings: { enabled: true }, history, theme, dateLocale: "en-GB" };
  const overlay = install({ css: sheetForOverlay(css), state }, (message) => sent.push(JSON.parse(message)));

  const text = () => shadow.querySelector(".el-panel")?.textContent ?? "";
  const named = (name: string) =>
    [...shadow.querySelectorAll("button")].find(
      (button) => (button.ariaLabel || button.textContent) === name,
    );
  return {
    video,
    player,
    captionsButton,
    sent,
    state,
    text,
    named,
    receive: overlay.receive,
    /** Plays on for as long as the overlay needs to notice. */
    async say(line: string, seconds = 1) {
      caption.textContent = line;
      video.currentTime += seconds;
      await looked();
    },
    async pause() {
      video.paused = true;
      await until(() => text());
    },
    async click(name: string) {
      await until(() => named(name), `button "${name}"`);
      await person.click(named(name)!);
      // The overlay draws once more after a press, and a button that was found before would be gone.
      await new Promise((drawn) => setTimeout(drawn));
    },
    end: () => overlay.receive({ type: "teardown" }),
  };
}

/** Resolves when the overlay has looked at the player again. It measures the player each time. */
function looked(): Promise<void> {
  const player = document.getElementById("movie_player")!;
  return new Promise((resolve) => {
    let looks = 0;
    player.getBoundingClientRect = () => {
      if (++looks === 2) resolve();
      return Element.prototype.getBoundingClientRect.call(player);
    };
  });
}

test("a pause shows what was just said, and a word is explained in two steps", async () => {
  const player = await openPlayer();
  const { say, pause, click, text, named, sent, state, receive, captionsButton, video, end } = player;
  await say("[Music]");
  await say("They might");
  assert.equal(captionsButton.ariaPressed, "true");
  await say("They might spread the work out");
  await pause();
  assert.match(text(), /^Paused at 1:03They might spread the work outClick a word/);
  await picture("english-lines");
  await assertAccessible("the lines");

  // News may come while the button is held down.
  const word = named("spread")!;
  word.addEventListener("mousedown", () => receive({ type: "state", state }), { once: true });
  await person.click(word);
  const [asked] = sent;
  assert.deepEqual(asked, {
    type: "lookup",
    requestId: 1,
    word: "spread",
    line: "They might spread the work out",
    start: 62,
    videoId: "one",
    title: "Baking",
    context: ["They might spread the work out"],
  });
  assert.match(text(), /Looking up the meaning/);
  await picture("english-loading");
  receive({ type: "dictionary", requestId: 1, dict: SENSE });
  assert.match(text(), /spreadverbOpen out something folded\..*Checking this line/);
  receive({ type: "meaning", requestId: 1, entry: SPREAD_OUT });
  assert.match(text(), /In this linespread out, phrasal verbShare the work.*Saved to your words$/);
  await picture("english-meaning");
  await assertAccessible("the word card");

  await click("Hear it again from 1:02");
  assert.deepEqual([video.plays, video.currentTime, text()], [1, 61.6, ""]);
  end();
  assert.equal(document.querySelector("tamsel-english"), null);
});

test("answers to an earlier click change nothing, and a failure can be tried again", async () => {
  const { say, pause, click, text, sent, receive, end } = await openPlayer({ theme: "light", width: 500 });
  await say("Spread the work out");
  await pause();
  await click("work");
  await click("Back to the lines");
  await click("out");
  receive({ type: "meaning", requestId: 1, entry: SPREAD_OUT });
  assert.match(text(), /outLooking up/);
  receive({ type: "lookup-failed", requestId: 2, text: "The AI did not answer.", entry: null });
  assert.match(text(), /Couldn\u2019t get the meaning\. The AI did not answer\./);
  await picture("english-failed");
  await assertAccessible("a failure");
  await click("Try again");
  assert.deepEqual(
    sent.map((message) => message.type === "lookup" && [message.requestId, message.word]),
    [
      [1, "work"],
      [2, "out"],
      [3, "out"],
    ],
  );
  await person.press("Escape");
  assert.match(text(), /^Paused/);
  end();
});

test("an ad, a jump and another video leave no line where it wasn't said", async () => {
  await person.resize(1440, 900);
  const { say, pause, text, video, player, end } = await openPlayer({ width: 1400 });
  await say("The first place");
  player.classList.add("ad-showing");
  await say("Buy this now");
  video.paused = true;
  await looked();
  assert.equal(text(), "", "a pause in an ad");
  video.paused = false;
  player.classList.remove("ad-showing");
  await say("After the ad");

  // The player goes on showing the old caption for a moment.
  video.currentTime = 300;
  await looked();
  await say("A far place");
  await pause();
  assert.match(text(), /^Paused at 5:01A far placeClick/);

  video.paused = false;
  await until(() => !text());
  window.history.pushState(null, "", "/watch?v=two");
  video.currentTime = 2;
  await looked();
  await say("Another video");
  await pause();
  assert.match(text(), /^Paused at 0:03Another videoClick/);
  await picture("english-large");
  window.history.pushState(null, "", "/watch?v=three");
  await looked();
  assert.equal(text(), "", "the second video still stands there, paused");
  end();
});

test("captions that the player forgot are woken twice, and then there are none", () => {
  const presses: string[] = [];
  const button = h("button", { class: "ytp-subtitles-button", "aria-pressed": "true" }, "CC");
  button.onclick = () => presses.push(button.ariaPressed!);
  const player = h("div", {}, button);
  document.body.append(player);
  const video = { paused: false, seeking: false, currentTime: 9, readyState: 4 } as HTMLVideoElement;
  const captions = createCaptions();
  const missing = [4000, 4000, 8000, 8000].map((passedMs) => {
    captions.look({ player, video, passedMs });
    return captions.areMissing();
  });
  assert.deepEqual([presses.length, missing], [2, [false, false, false, true]]);
});

test("saved words are marked, open at once, and can be taken out and put back", async () => {
  const other = {
    ...SPREAD_OUT,
    word: "knead",
    meaning: "Press dough with the hands.",
    videoId: "old",
    dict: null,
  };
  const history = [
    { videoId: "one", title: "Baking", at: Date.now(), words: [SPREAD_OUT] },
    {
      videoId: "old",
      title: "Bread for beginners, in forty easy steps that everybody can follow",
      at: new Date(2020, 0, 1).getTime(),
      words: [other],
    },
  ];
  const { say, pause, click, text, sent, named, end } = await openPlayer({ history, theme: "light" });
  await say("They might spread the work out");
  await pause();
  assert.deepEqual(
    [...shadow.querySelectorAll(".is-looked")].map((word) => word.textContent),
    ["spread", "out"],
  );
  await click("out");
  assert.match(text(), /In this linespread out/);
  assert.deepEqual(sent, []);

  await click("Close English learning");
  await click("English learning: your words");
  assert.match(text(), /BakingThis videospread out.*1 Jan 2020knead/);
  await picture("english-your-words");
  await assertAccessible("the saved words");
  await click("Remove knead");
  assert.equal(named("Remove knead"), undefined);
  await click("Undo");
  assert.deepEqual(sent, [
    { type: "remove", videoId: "old", word: "knead" },
    { type: "restore", entry: other, title: history[1]!.title },
  ]);
  end();
});
