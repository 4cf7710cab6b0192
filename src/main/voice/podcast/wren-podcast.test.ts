/** On pages of our own that are built like YouTube's, in a real browser. */
import assert from "node:assert/strict";
import { after, before, type TestContext, test } from "node:test";
import { type Site, serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
import type { PodcastAnswers, PodcastCommand } from "../../../common/contract/records/voice.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { searchAddress, watchAddress } from "../../../common/rules/voice/youtube.ts";
import { openPages, scriptFrom } from "../../agent-browser/agent-browser.fixture.ts";
import { type Clock, systemClock } from "../../base/clock.ts";
import { wavFile } from "../../base/files/wav-file.ts";
import { createWrenPodcast } from "./wren-podcast.ts";

const SECONDS = 300;
const SOUND = wavFile(Buffer.alloc(4000 * 2 * SECONDS), 4000).toString("base64");

/** The limits are for a user who waits. On a busy computer, the browser may need longer for each answer. */
const patientClock: Clock = {
  ...systemClock,
  now: () => systemClock.now() / 10,
  after: (ms, run) => systemClock.after(ms < 1000 ? ms : ms * 10, run),
};

const result = (id: string, title: string, length: string) => `<ytd-video-renderer>
  <a id="video-title" href="/watch?v=${id}&pp=x">${title}</a><div id="channel-name"><a>Tea Talk</a></div>
  <ytd-thumbnail-overlay-time-status-renderer>${length}</ytd-thumbnail-overlay-time-status-renderer>
  <div id="metadata-line"><span class="inline-metadata-item">12K views</span><span class="inline-metadata-item">2 days ago</span></div>
</ytd-video-renderer>`;

const RESULTS = `<ytd-search>${[
  result("abcdefghij1", "All about tea", "1:02:05"),
  result("abcdefghij2", "Tea, live", "LIVE"),
  result("abcdefghij1", "All about tea", "1:02:05"),
  result("<b>", "No video", "3:00"),
  result("abcdefghij3", "x".repeat(300), "9:40"),
].join("")}</ytd-search>`;

/** A video's page. It shows an ad until its button is pressed. Then captions come with the sound. */
const WATCH = `<title>(3) All about tea - YouTube</title>
<div id="owner"><div id="channel-name"><a>Tea Talk</a></div></div>
<div id="movie_player" class="ad-showing"><video class="html5-main-video" src="data:audio/wav;base64,${SOUND}"></video>
<button class="ytp-skip-ad-button" onclick="this.remove(); movie_player.className = ''">Skip</button>
<button class="ytp-subtitles-button" aria-pressed="false" onclick="this.ariaPressed = 'true'">CC</button><div id="captions"></div></div>
<script>setInterval(() => {
  const isOn = document.querySelector(".ytp-subtitles-button").ariaPressed === "true";
  captions.innerHTML = isOn ? '<span class="caption-visual-line">tea comes from China</span>' : "";
}, 50)</script>`;

let site: Site;
let pages: ReturnType<typeof openPages>;

before(async () => {
  site = await serveSite({ "/results": RESULTS, "/watch": WATCH, "/other": "Nothing" });
  pages = openPages();
});
after(async () => {
  await pages.close();
  site.close();
});

function openPodcast(t: TestContext, { looksTooEarly = 0 } = {}) {
  let looks = 0;
  const { view } = pages.open(t.name, { touched() {}, control: () => false } as never);
  const podcast = createWrenPodcast({
    clock: patientClock,
    tab: async (id) => (id === "tab" && looks++ >= looksTooEarly ? view : null),
    script: scriptFrom("pages/other-sites/podcast/video-page.ts"),
    site: site.url(""),
  });
  t.after(() => {
    podcast.closeAll();
    view.close();
  });
  type Command = PodcastCommand extends infer Each
    ? Each extends unknown
      ? Omit<Each, "id">
      : never
    : never;
  const ask = <Action extends keyof PodcastAnswers>(command: Command & { action: Action }, id = "tab") =>
    podcast.handle({ id, ...command } as PodcastCommand) as Promise<PodcastAnswers[Action]>;
  return { ask, view, base: site.url("") };
}

test("a podcast is found, played past its ad, heard and steered", async (t) => {
  const { ask, view, base } = openPodcast(t, { looksTooEarly: 2 });
  await view.load(searchAddress(" all  about tea", base));
  const found = await ask({ action: "search", topic: "all about tea" });
  assert.ok(found.ok);
  assert.deepEqual(
    found.picks.map(({ n, videoId, minutes, title }) => [n, videoId, minutes, title.length]),
    [
      [1, "abcdefghij1", 62, 13],
      [2, "abcdefghij3", 10, 160],
    ],
  );

  await view.load(watchAddress("abcdefghij1", base));
  const started = await ask({ action: "watch", videoId: "abcdefghij1" });
  assert.ok(started.ok, JSON.stringify(started));
  assert.deepEqual([started.title, started.channel, started.length], ["All about tea", "Tea Talk", SECONDS]);
  const heard = await until(async () => {
    const answer = await ask({ action: "heard" });
    return answer.ok && answer.lines.length > 0 ? answer : null;
  }, "a caption");
  assert.deepEqual([heard.ad, heard.length], [false, SECONDS]);
  assert.deepEqual(
    heard.lines.map(({ text }) => text),
    ["tea comes from China"],
  );

  const on = await ask({ action: "act", step: "forward", value: 30 });
  assert.ok(on.ok && on.playing && on.time >= 30);
  assert.deepEqual(await ask({ action: "duck", on: true, fadeMs: 50 }), { ok: true });
  const louder = await ask({ action: "act", step: "volume", value: 60 });
  assert.ok(louder.ok && louder.volume === 60, "the level that it goes back to");
  const paused = await ask({ action: "act", step: "pause" });
  assert.ok(paused.ok && !paused.playing);
});

test("a podcast that is talked over again and again comes back to its own volume", async (t) => {
  const { ask, view, base } = openPodcast(t);
  await view.load(watchAddress("abcdefghij1", base));
  await ask({ action: "watch", videoId: "abcdefghij1" });
  await ask({ action: "act", step: "volume", value: 80 });
  const tools = await view.openDevTools();
  const volume = async () => {
    const expression = "document.querySelector('video').volume";
    const { result } = fieldsOf(await tools.send("Runtime.evaluate", { expression, returnByValue: true }));
    return Math.round(Number(fieldsOf(result).value) * 100);
  };
  for (let times = 0; times < 3; times++) {
    await ask({ action: "duck", on: true, fadeMs: 50 });
    await until(async () => (await volume()) === 16, "a fifth of its volume");
    // The user speaks again while the volume is still rising.
    await ask({ action: "duck", on: false, fadeMs: 3000 });
    await until(async () => (await volume()) > 20, "it comes back");
  }
  const state = await ask({ action: "state" });
  assert.ok(state.ok && state.volume === 80);
  await until(async () => (await volume()) === 80, "its own volume");
  tools.close();
});

test("nothing but a page of that very site is read or worked", async (t) => {
  const { ask, view, base } = openPodcast(t);
  const errorOf = async (answer: Promise<{ ok: boolean }>) => ((await answer) as { error?: string }).error;
  assert.equal(await errorOf(ask({ action: "state" }, "gone")), "The podcast tab is closed.");
  assert.equal(
    await errorOf(ask({ action: "watch", videoId: "a');alert(1)" })),
    "That is not a YouTube video.",
  );
  // The same server under another name is another site.
  for (const address of [
    watchAddress("abcdefghij1", site.url("", "127.0.0.1")),
    `${base}/other?v=abcdefghij1`,
  ]) {
    await view.load(address);
    assert.equal(await errorOf(ask({ action: "state" })), "That tab is not on a YouTube video now.");
  }
});
