/** From Enter to the first word of a chat's next answer, beside the same program without the app. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { systemClock, within } from "../../src/main/base/clock.ts";
import { withComputer } from "../app.ts";
import { git, repository } from "../git.ts";
import { bundleWitness } from "./bundle-witness.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import { leaveWork } from "./leave-work.ts";
import type { Round } from "./next-message-witness.ts";

/** Two frames. Nobody sees a smaller difference, and an app that gets slower mostly does so by more. */
const LIMIT_MS = 33;
const FILES = 2000;
const PATIENCE_MS = 120_000;

export function measure(): Promise<Figure[]> {
  return withComputer(async (computer) => {
    computer.stage.play({ claude: { replies: { "go on": [{ say: "Here it is." }] } } });
    const { shortId } = leaveWork(computer, { projects: 1, chatsEach: 1, longChats: 0, longTurns: 0 });
    const folder = join(computer.home, "code", "project-0");
    fillRepository(folder);
    const witness = await bundleWitness(computer, "next-message-witness");
    const place = JSON.stringify({ chatId: shortId, folder });
    const app = computer.spawn({ NEXT_MESSAGE_BENCH: place }, witness);
    const said = /^measured (.*)/m.exec(await within(systemClock, PATIENCE_MS, text(app.stdout!), ""));
    if (!said) throw new Error(`No message was answered:\n${computer.log()}`);
    const rounds: Round[] = JSON.parse(said[1]!);
    const usual = (side: keyof Round) =>
      percentile(
        rounds.map((round) => round[side]),
        0.5,
      );
    const more = usual("app") - usual("bare");
    return [
      {
        what: "Enter to the first word of a chat's next answer",
        measured: ms(usual("app")),
        against: `${ms(more)} more than the agent's program alone, at most ${LIMIT_MS} ms`,
        holds: more <= LIMIT_MS,
      },
    ];
  });
}

function fillRepository(folder: string): void {
  repository(folder);
  for (let number = 0; number < FILES; number++) {
    const inner = join(folder, "src", `part-${number % 40}`);
    mkdirSync(inner, { recursive: true });
    writeFileSync(join(inner, `file-${number}.ts`), `export const value = ${number};\n`.repeat(30));
  }
  git(folder, "add", "src");
  git(folder, "commit", "-m", "All");
}
