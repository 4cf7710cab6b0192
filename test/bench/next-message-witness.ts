/** Runs in the place of the app's entry. Sends a message in a chat, and to the agent's program without the app, in turn. */
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { App } from "../../src/main/app/app.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { clickAgents } from "./click-agents.ts";
import { firstWord } from "./first-word.ts";

/** The time to the first word, through the app and without it. */
export interface Round {
  app: number;
  bare: number;
}

const ROUNDS = 20;
/** After this time the app has also finished the work that follows a turn. */
const REST_MS = 700;

const { chatId, folder }: { chatId: string; folder: string } = JSON.parse(process.env.NEXT_MESSAGE_BENCH!);

const streams = ["--input-format", "stream-json", "--output-format", "stream-json"];
const args = ["-p", "--verbose", ...streams, "--include-partial-messages", "--model", "opus"];
const program = spawn("claude", args, { cwd: folder, stdio: ["pipe", "pipe", "inherit"] });
const lines = createInterface(program.stdout);
const content = [{ type: "text", text: "go on" }];
const message = `${JSON.stringify({ type: "user", message: { role: "user", content } })}\n`;

async function askProgram(): Promise<number> {
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  let wordAt = Number.NaN;
  const hear = (line: string) => {
    if (Number.isNaN(wordAt) && line.includes("text_delta")) wordAt = performance.now();
    if (line.includes('"type":"result"')) resolve();
  };
  lines.on("line", hear);
  const sent = performance.now();
  program.stdin.write(message);
  await ended;
  lines.off("line", hear);
  return wordAt - sent;
}

const main: { running: Promise<App> } = await import(pathToFileURL(process.argv[2]!).href);
const app = await main.running;
const page = await new Promise<Page>((resolve) => app.host.pages.onLoaded(resolve));
await clickAgents(page);
await page.run(`tamselOpenAgentChat("${chatId}")`);

const rounds: Round[] = [];
for (let round = 0; round <= ROUNDS; round++) {
  await setTimeout(REST_MS);
  rounds.push({ bare: await askProgram(), app: await firstWord(page) });
}
program.stdin.end();
// The first round is left out, since it starts the chat's agent.
console.log(`measured ${JSON.stringify(rounds.slice(1))}`);
app.quit.quitWithoutAsking();
