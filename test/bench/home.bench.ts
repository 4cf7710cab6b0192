/** Home after a year of use: 2,000 chats in 50 projects. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { systemClock, within } from "../../src/main/base/clock.ts";
import { newChat } from "../../src/main/chats/chat-record.ts";
import { chatPath, chatsDir } from "../../src/main/chats/disk/chat-paths.ts";
import { OPUS } from "../../src/main/turns/agents.fixture.ts";
import { spent } from "../../src/main/usage/usage.fixture.ts";
import { withComputer } from "../app.ts";
import { bundleWitness } from "./bundle-witness.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import type { HomeTimes } from "./home-witness.ts";

const PROJECTS = 50;
const CHATS_EACH = 40;
const TURNS_EACH = 10;
const PATIENCE_MS = 120_000;

export function measure(): Promise<Figure[]> {
  return withComputer(async (computer) => {
    const paths = Array.from({ length: PROJECTS }, (_, number) => writeProject(computer.home, number));
    const counted = (PROJECTS * CHATS_EACH).toLocaleString("en-US");
    const witness = await bundleWitness(computer, "home-witness");
    const app = computer.spawn({ HOME_BENCH: JSON.stringify({ paths, counted }) }, witness);
    const said = /^measured (.*)/m.exec(await within(systemClock, PATIENCE_MS, text(app.stdout!), ""));
    if (!said) throw new Error(`Home never showed its figures:\n${computer.log()}`);
    const { first, times, stall, changes }: HomeTimes = JSON.parse(said[1]!);

    return [
      {
        what: `Home shows its figures, ${counted} unchanged chats in ${PROJECTS} projects`,
        measured: ms(percentile(times, 0.5)),
        against: `limit 300 ms; the first time ${ms(first)}`,
        holds: percentile(times, 0.5) <= 300,
      },
      {
        what: "Main loop while Home reads them, longest stall",
        measured: ms(stall),
        against: "limit 50 ms",
        holds: stall <= 50,
      },
      {
        what: "Changes and animations in the hidden Home",
        measured: `${changes}`,
        against: "none",
        holds: changes === 0,
      },
    ];
  });
}

function writeProject(home: string, project: number): string {
  const repoPath = join(home, "code", `project-${project}`);
  mkdirSync(chatsDir(repoPath), { recursive: true });
  for (let number = 0; number < CHATS_EACH; number++) {
    const began = Date.now() - (number * PROJECTS + project) * 4 * 3_600_000;
    const messages = Array.from({ length: TURNS_EACH }, (_, turn) => [
      { id: `q-${turn}`, at: began, role: "user", kind: "text", text: "Go on." },
      {
        id: `a-${turn}`,
        at: began,
        role: "assistant",
        kind: "text",
        text: "Some words about the work. ".repeat(100),
      },
      spent(began, 40_000, 900, { id: `m-${turn}`, text: "" }),
    ]).flat();
    const chat = { ...newChat({ agentName: "Helper", coderChoiceId: OPUS }, began), messages };
    writeFileSync(chatPath({ repoPath, chatId: chat.id }), JSON.stringify(chat));
  }
  return repoPath;
}
