/** Home after a year of use: 2,000 chats in 50 projects. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { OPUS } from "../../src/agents/agents.fixture.ts";
import { newChat } from "../../src/agents/chats/chat-record.ts";
import { chatPath, chatsDir } from "../../src/agents/chats/disk/chat-paths.ts";
import { spent } from "../../src/usage/usage.fixture.ts";
import { withApp } from "../app.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const PROJECTS = 50;
const CHATS_EACH = 40;
const TURNS_EACH = 10;
const OPENINGS = 7;

/** From the click on Home to the frame after the figures came. Meanwhile it counts what the hidden screen changes. */
const OPEN_HOME = (repoPaths: string[]) => `(async () => {
  const frame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  const began = performance.now();
  document.querySelector(".rail [data-view=today]").click();
  // The answers come in order, so Home has its own by the time that this one is there.
  await zpAgent.usageSummary({ repoPaths: ${JSON.stringify(repoPaths)} });
  await frame();
  return performance.now() - began;
})()`;

const CHANGES_WHILE_HIDDEN = `(async () => {
  document.querySelector(".rail [data-view=agents]").click();
  let changes = 0;
  const watch = { subtree: true, childList: true, attributes: true, characterData: true };
  new MutationObserver((seen) => (changes += seen.length)).observe(document.querySelector(".home"), watch);
  for (let times = 0; times < 30; times++) {
    dispatchEvent(new Event("tamsel:agents-home"));
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  return changes + document.querySelector(".home").getAnimations({ subtree: true }).length;
})()`;

export function measure(): Promise<Figure[]> {
  return withApp(async ({ computer, dashboard }) => {
    const paths = Array.from({ length: PROJECTS }, (_, number) => writeProject(computer.home, number));
    let page = await dashboard();
    const spaces = paths.map((path, number) => ({ id: `space-${number}`, path }));
    await page.run(`document.querySelector(".rail [data-view=agents]").click()`);
    await until(() => page.run(`localStorage.getItem("tamsel_agent_spaces")`));
    await page.run(`localStorage.setItem("tamsel_agent_spaces", ${JSON.stringify(JSON.stringify(spaces))})`);
    // A higher revision makes this list win over the copy on disk.
    await page.run(`localStorage.setItem("tamsel_kept_revisions", '{"tamsel_agent_spaces": 99}')`);
    page.reload();
    page = await dashboard();
    await until(() => page.run(`document.querySelector("[data-space-id=space-0]") !== null`));
    await Promise.all(
      paths.map((repoPath) => page.run(`zpAgent.chatList(${JSON.stringify({ repoPath })}).then(() => 0)`)),
    );

    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const first = (await page.run(OPEN_HOME(paths))) as number;
    const counted = `${(PROJECTS * CHATS_EACH).toLocaleString("en-US")}`;
    await until(() => page.run(`document.querySelector(".home-figure")?.textContent === "${counted}"`));
    const times: number[] = [];
    for (let opening = 0; opening < OPENINGS; opening++) {
      await page.run(`document.querySelector(".rail [data-view=agents]").click()`);
      times.push((await page.run(OPEN_HOME(paths))) as number);
    }
    delay.disable();
    const changes = (await page.run(CHANGES_WHILE_HIDDEN)) as number;

    return [
      {
        what: `Home shows its figures, ${counted} unchanged chats in ${PROJECTS} projects`,
        measured: ms(percentile(times, 0.5)),
        against: `limit 300 ms; the first time ${ms(first)}`,
        holds: percentile(times, 0.5) <= 300,
      },
      {
        what: "Main loop while Home reads them, longest stall",
        measured: ms(delay.max / 1e6),
        against: "limit 50 ms",
        holds: delay.max / 1e6 <= 50,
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
