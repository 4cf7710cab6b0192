/**
 * Opens the app on a computer that doesn't exist: in a folder of its own, where stand-ins play scenes in the place of
 * every outside program. `npm run demo -- hands-free` begins with that scene.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { openAccounts } from "../src/account-service/accounts.ts";
import { signIn } from "../src/account-service/signed-in.ts";
import { zpAgent } from "../src/common/contract/agents.ts";
import type { App } from "../src/main/app/app.ts";
import { systemClock } from "../src/main/base/clock.ts";
import { AGENT_BINARIES } from "../src/main/clis/launch/agent-binaries.ts";
import { stageBackend } from "../stand-ins/backend/stage.ts";
import { provideSpeechHelper } from "../stand-ins/launchers.ts";
import { playTalks } from "../stand-ins/openai/played-talk.ts";
import { startOpenAi } from "../stand-ins/openai/service.ts";
import { SCENES } from "../stand-ins/scenes/index.ts";
import type { Scene } from "../stand-ins/scenes/scene.ts";
import { TALK } from "../stand-ins/scenes/talk.ts";
import { openStage } from "../stand-ins/stage.ts";
import { repository } from "../test/git.ts";
import { BUILD } from "./build.ts";

const FIRST_SCENE_MS = 7000;
const WINDOW_LOOK_MS = 100;

const first = process.argv[2] ?? Object.keys(SCENES)[0]!;
if (!SCENES[first]) {
  console.error(`There is no scene "${first}". These can be played:\n${listOfScenes()}`);
  process.exit(1);
}

const stage = openStage();
const MEANING = {
  type: "demo",
  meaning: "Your own agent would explain this word here. In the demo a stand-in says this of every word",
  example: "Start Tamsel with npm start to learn what it means",
};
/**
 * What every agent does unless a scene says otherwise. It explains words to somebody who learns English, and
 * repeats all else that it is told.
 */
const agents = Object.fromEntries(
  AGENT_BINARIES.map((name) => [
    name,
    { passes: { "You help someone learn English": [{ say: JSON.stringify(MEANING) }] } },
  ]),
);
stage.play(agents);
const backend = stageBackend(stage);
const dataDir = join(stage.env.HOME!, "data");
process.on("exit", stage.close);
const openAi = await startOpenAi();
void playTalks(openAi, TALK, console.log);

// Otherwise the demo would change the user's own settings and login items, and ask a real account service.
for (const name of Object.keys(process.env))
  if (/^(XDG_\w+_HOME|TAMSEL_CLOUD_)/.test(name)) delete process.env[name];
Object.assign(process.env, backend.env, SCENES[first].env, {
  ZP_USER_DATA_DIR: dataDir,
  TAMSEL_LOG_DIR: join(stage.env.HOME!, "logs"),
  TAMSEL_AGENT_AUTOUPDATE: "off",
  // Adds a mail and a calendar app that can be connected.
  TAMSEL_DEMO: "1",
  ZP_APPLE_SPEECH_HELPER: provideSpeechHelper(),
  TAMSEL_OPENAI_URL: openAi.url,
});
signIn(
  dataDir,
  openAccounts(join(dataDir, "local-cloud.json"), systemClock),
  { email: "ada@example.com", name: "Ada Lovelace" },
  { dictation: true },
);

// The stand-in for OpenAI takes any key.
writeFileSync(join(dataDir, "voice-agent.json"), JSON.stringify({ apiKey: "sk-demo-0123456789-0123456789" }));

console.log(`This is a demo: stand-ins play every agent, dictation and call, and what you do here is forgotten
when it ends. With a microphone, press the orb over a chat for a talk with Wren. English learning and Wren's podcasts
need YouTube itself, and so a network. Type a scene's name to play it:\n${listOfScenes()}`);
createInterface({ input: process.stdin }).on("line", (line) => play(line.trim()));
await import("./start.ts");

const main: { running: Promise<App | null> } = await import(pathToFileURL(join(BUILD, "main.js")).href);
const app = await main.running;
while (app && !app.mainWindow.activePane()) await sleep(WINDOW_LOOK_MS);
// After this time the small windows have loaded too, so that nothing of the scene is missed.
if (app) setTimeout(play, FIRST_SCENE_MS, first);

function play(name: string): void {
  const scene = SCENES[name];
  if (scene?.backend) backend.play(scene.backend);
  const scripts = Object.entries(scene?.programs ?? {}).map(([program, script]) => [
    program,
    Array.isArray(script) ? script : { ...agents[program], ...script },
  ]);
  if (scripts.length > 0) stage.play({ ...agents, ...Object.fromEntries(scripts) });
  if (scene?.terminal) void startInTerminal(scene.terminal);
  if (scene) console.log(`Playing ${name}: ${scene.about}.`);
  else if (name) console.log(`There is no scene "${name}". These can be played:\n${listOfScenes()}`);
}

/** Starts an agent in a terminal. No control of the app does that. */
async function startInTerminal(agent: Scene["terminal"]): Promise<void> {
  const cwd = repository(join(stage.env.HOME!, "shop"));
  const made = await app!.registry.callForPhone(zpAgent.members.createTerminal, { ...agent, cwd });
  if (!made.ok) console.error(made.error);
}

function listOfScenes(): string {
  return Object.entries(SCENES)
    .map(([name, { about }]) => `  ${name.padEnd(12)} ${about}`)
    .join("\n");
}
