import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { SAMPLE_SOUND, startOpenAi } from "../../../stand-ins/openai/service.ts";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { fieldsOf, parseJson } from "../../common/rules/loose-json.ts";
import { Signal } from "../../platform/signal.ts";
import { collectedReports } from "../base/errors.fixture.ts";
import { hostIn, openSecrets } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { createVoice } from "./index.ts";
import { openAiUrl } from "./openai.ts";

const KEY = "sk-test_0123456789abcdefghij";
const OFFER = { sdp: "v=0 offer", mic: "MacBook Pro Microphone", memory: "" };

// biome-ignore lint/suspicious/noExplicitAny: each operation answers another record
type Answer = any;

async function openVoice(t: TestContext, { isOn = true } = {}) {
  const openAi = await startOpenAi();
  t.after(openAi.close);
  const folder = scratchFolder(t);
  const clock = turnedClock();
  const events: [name: string, props: object][] = [];
  const { errors, reports } = collectedReports();
  const world = { isOn, isLocked: false };
  const host = hostIn(folder, {
    clock,
    errors,
    env: { TAMSEL_OPENAI_URL: openAi.url },
    features: () => ({ wren: world.isOn }) as never,
    analytics: { track: (name, props = {}) => void events.push([name, props]) },
    secrets: {
      ...openSecrets,
      encrypt: (text) => Buffer.from(text).toString("hex"),
      isLocked: () => world.isLocked,
      decrypt: (text) => (world.isLocked ? null : Buffer.from(text, "hex").toString()),
    },
    desktop: { files: { allow: (path) => `files:${path}` }, app: { resourcesPath: folder } },
  });
  const rights = new Signal();
  Object.assign(host.account, { onFeaturesChanged: rights.listen });
  const cards: string[] = [];
  mkdirSync(host.dataDir, { recursive: true });
  const voice = createVoice(host, {
    notifications: {
      showCard({ body }) {
        cards.push(body);
        return { close() {} };
      },
    },
    preview: { webTab: async () => null },
  });
  const calls = callsFrom("dashboard", (registry) => voice.operations!(registry));
  const ask = (name: string, payload?: unknown) =>
    calls.request(`zpVoice.${name}`, payload) as Promise<Answer>;
  return {
    ask,
    openAi,
    events,
    reports,
    clock,
    world,
    rights,
    cards,
    voice,
    file: (name: string) => join(host.dataDir, name),
  };
}

test("the key stays in the main process, and on disk only as cipher text", async (t) => {
  const { ask, file, openAi, events, world } = await openVoice(t);
  assert.equal((await ask("setKey", { key: "sk-short" })).ok, false);
  assert.deepEqual(await ask("setKey", { key: ` ${KEY} ` }), { ok: true });
  const status = await ask("status");
  assert.deepEqual([status.hasKey, status.keyEnding], [true, "ghij"]);

  // A refusal that quotes the key doesn't bring it to the page either.
  openAi.answer("/v1/responses", { status: 400, body: { error: { message: `Bad key ${KEY}` } } });
  const refused = await ask("think", { question: "Is it done?", context: "" });
  assert.equal(refused.error, "OpenAI: Bad key [key]");
  const written = readdirSync(file(""))
    .filter((name) => statSync(file(name)).isFile())
    .map((name) => readFileSync(file(name), "utf8"));
  assert.ok(!JSON.stringify([status, refused, events, written]).includes(KEY));
  assert.equal(statSync(file("voice-agent-key.json")).mode & 0o777, 0o600);

  world.isLocked = true;
  const locked = await ask("startCall", OFFER);
  assert.match(locked.error, /secret store, which is locked/);
  assert.ok(!locked.needsKey, "the key is there");

  assert.deepEqual(await ask("clearKey"), { ok: true });
  assert.equal((await ask("status")).hasKey, false);
});

test("a key that an earlier version kept in clear is taken over, and its file removed", async (t) => {
  const { ask, file } = await openVoice(t);
  writeFileSync(file("voice-agent.json"), JSON.stringify({ apiKey: KEY }));
  assert.equal((await ask("status")).keyEnding, "ghij");
  assert.ok(!existsSync(file("voice-agent.json")));
  assert.equal((await ask("status")).hasKey, true);
});

test("settings are tidied, a choice that there isn't is refused, and a damaged file is kept aside", async (t) => {
  const { ask, events, file } = await openVoice(t);
  const saved = await ask("setSettings", { name: '"!?"', userName: 'Ada\nLove"lace', voice: "cedar", x: 1 });
  assert.deepEqual(
    [saved.name, saved.userName, saved.voice, saved.x],
    ["Marin", "AdaLovelace", "cedar", undefined],
  );
  assert.deepEqual(events, [
    ["setting_changed", { setting_key: "wren_voice", value_enum: "cedar" }],
    ["setting_changed", { setting_key: "wren_user_name" }],
  ]);
  assert.equal((await ask("setSettings", { userName: "प्रिया" })).userName, "प्रिया");
  for (const change of [{ voice: "fable" }, { model: "gpt-4o" }, { pause: "toString" }])
    assert.equal((await ask("setSettings", change)).ok, false);
  assert.equal((await ask("setSettings", { seeScreen: "true" })).seeScreen, false);

  writeFileSync(file("voice-agent-settings.json"), "{ broken");
  assert.equal((await ask("setSettings", { pause: "long" })).voice, "marin");
  assert.ok(readdirSync(file("")).some((name) => name.startsWith("voice-agent-settings.json.damaged")));
});

test("a talk is bought with the key, and joined with a secret of its own", async (t) => {
  const { ask, openAi } = await openVoice(t);
  assert.equal((await ask("startCall", OFFER)).needsKey, true);
  await ask("setKey", { key: KEY });
  await ask("setSettings", { pause: "long", style: 'Call me "boss".', userName: "Ada" });
  openAi.answer("/v1/realtime/calls", { body: "v=0 answer" });
  const talk = await ask("startCall", { ...OFFER, memory: `old${"x".repeat(6000)}` });
  assert.deepEqual([talk.ok, talk.sdp, talk.voice], [true, "v=0 answer", "marin"]);

  const [bought, joined] = openAi.requests;
  const { session } = fieldsOf(parseJson(bought!.body)) as Answer;
  assert.deepEqual([bought!.token, joined!.token, joined!.body], [KEY, "ek_for_one_talk", "v=0 offer"]);
  assert.equal(session.audio.input.turn_detection.silence_duration_ms, 2000);
  assert.equal(session.audio.input.noise_reduction.type, "far_field");
  assert.equal(session.instructions, talk.instructions);
  assert.ok(!talk.instructions.includes("{name}"));
  const [standing, memory] = talk.instructions.split("\n\n");
  assert.match(standing, /^You are Marin, .* The user's name is Ada\. .* "Call me 'boss'\."$/);
  assert.ok(memory.endsWith(`\n${"x".repeat(6000)}`));

  openAi.answer("/v1/realtime/client_secrets", { status: 401, body: {} });
  const refused = await ask("startCall", OFFER);
  assert.deepEqual([refused.needsKey, refused.error.slice(0, 24)], [true, "OpenAI did not accept th"]);
  openAi.close();
  assert.match((await ask("startCall", OFFER)).error, /Could not reach OpenAI/);
});

test("what a talk costs is told by day, and its questions count towards it", async (t) => {
  const { ask, events, clock, openAi } = await openVoice(t);
  await ask("setKey", { key: KEY });
  await ask("usage", { talk: true });
  const usage = {
    total_tokens: 3000,
    input_tokens: 2000,
    input_token_details: {
      audio_tokens: 1000,
      text_tokens: 1000,
      cached_tokens: 500,
      cached_tokens_details: { audio_tokens: 0, text_tokens: 500 },
    },
    output_tokens: 1000,
    output_token_details: { audio_tokens: 1000 },
  };
  // 500 text at 0.6, 500 cached at 0.06, 1000 sound at 10, and 1000 spoken at 20 dollars a million.
  const cost = (500 * 0.6 + 500 * 0.06 + 1000 * 10 + 1000 * 20) / 1e6;
  assert.equal((await ask("usage", { kind: "talk", usage })).costUsd, cost);
  const thought = await ask("think", { question: "  Are they done? ", context: `The key is ${KEY}` });
  assert.equal(thought.answer, "They are both done.");
  assert.match(openAi.requests.at(-1)!.body, /Question: Are they done\?\\n\\n.*The key is <REDACTED/);
  await ask("log", { kind: "action", action: "dance", ok: false });
  await ask("usage", { talkMs: 61_000, end: "crash" });

  const summary = await ask("usageSummary", { days: 1 });
  assert.deepEqual([summary.costUsd, summary.tokens, summary.talkMs, summary.talks], [cost, 4200, 61_000, 1]);
  assert.deepEqual(events.at(-2), ["wren_action_completed", { wren_action: "other", success: false }]);
  assert.deepEqual(events.at(-1), [
    "wren_talk_ended",
    {
      duration_ms: 61_000,
      action_count: 1,
      answer_count: 1,
      cost_usd: Math.round(cost * 1e6) / 1e6,
      reason: "user",
    },
  ]);
  await clock.turn(24 * 60 * 60_000);
  assert.equal((await ask("usageSummary", { days: 1 })).talks, 0);
  assert.equal((await ask("usageSummary", { days: 2 })).talks, 1);
});

test("a sample is made once for a voice, its line and its manner", async (t) => {
  const { ask, openAi, file } = await openVoice(t);
  assert.equal((await ask("sample", { voice: "sage" })).needsKey, true);
  await ask("setKey", { key: KEY });
  const made = await ask("sample", { voice: "sage" });
  assert.deepEqual([made.ok, made.cached, made.line], [true, false, "Hi, I'm Marin. This is how I sound."]);
  const [name] = readdirSync(file("voice-samples"));
  assert.deepEqual(readFileSync(join(file("voice-samples"), name!)).subarray(44), SAMPLE_SOUND);
  assert.equal(openAi.requests[0]!.token, KEY);

  assert.equal((await ask("sample", { voice: "sage" })).cached, true);
  assert.equal(openAi.requests.length, 1);
  await ask("setSettings", { style: "Whisper." });
  assert.equal((await ask("sample", { voice: "sage" })).cached, false);
  openAi.answer("/v1/realtime", { body: { error: { message: `No credit for ${KEY}.` } } });
  assert.equal((await ask("sample", { voice: "ash" })).error, "OpenAI: No credit for [key].");
  openAi.close();
  assert.match((await ask("sample", { voice: "ash" })).error, /Could not reach OpenAI/);
});

test("the log keeps names and outcomes, and nothing that isn't meant for it", async (t) => {
  const { ask, file } = await openVoice(t);
  await ask("log", {
    kind: "action",
    chat: "Billing",
    ok: true,
    error: "",
    matches: Array.from({ length: 9 }, () => "n".repeat(99)),
    message: "a secret",
  });
  const line = fieldsOf(parseJson(readFileSync(file("voice-agent-actions.log"), "utf8"))) as Answer;
  assert.deepEqual(Object.keys(line), ["at", "kind", "chat", "ok", "matches"]);
  assert.deepEqual([line.matches.length, line.matches[0].length], [6, 80]);
});

test("for an account without Wren nothing acts, and what takes back still works", async (t) => {
  const { ask, world } = await openVoice(t);
  await ask("setKey", { key: KEY });
  world.isOn = false;
  const refusals = await Promise.all([
    ask("setKey", { key: KEY }),
    ask("setSettings", {}),
    ask("sample", { voice: "sage" }),
    ask("startCall", OFFER),
    ask("think", { question: "?" }),
    ask("reminders.call", { action: "list" }),
    ask("lock.enroll", { clips: [] }),
    ask("podcast", { id: "tab", action: "state" }),
  ]);
  for (const { error } of refusals) assert.equal(error, "Wren is not turned on for this account.");
  assert.equal((await ask("status")).hasKey, false);
  assert.deepEqual(await ask("clearKey"), { ok: true });
  assert.equal((await ask("lock.forget")).ok, true);
});

test("a reminder that came due before the app's start shows as soon as the account's rights are there", async (t) => {
  const { voice, world, rights, cards, clock, file } = await openVoice(t, { isOn: false });
  const reminder = { id: "1", text: "Call Sam", dueAt: clock.now() - 1, firedAt: 0, heard: false };
  writeFileSync(file("voice-agent-reminders.json"), JSON.stringify({ reminders: [reminder] }));
  await voice.startSteps!.afterWindow!.reminders!();
  assert.deepEqual(cards, []);
  world.isOn = true;
  rights.emit();
  assert.deepEqual(cards, ["Call Sam"]);
});

test("no variable can send the key anywhere but to this computer", () => {
  const cases = [
    "",
    "https://evil.example",
    "http://127.0.0.1:9@evil.example",
    "http://127.0.0.1:9.evil.example",
  ];
  for (const named of cases) assert.equal(openAiUrl(named), "https://api.openai.com", named);
  assert.equal(openAiUrl("http://127.0.0.1:80"), "http://127.0.0.1:80");
});
