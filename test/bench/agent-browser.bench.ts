/** What an agent waits for when it uses its browser. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BUILD } from "../../scripts/build.ts";
import { fieldsOf } from "../../src/common/rules/loose-json.ts";
import { openEngine } from "../../src/main/agent-browser/agent-browser.fixture.ts";
import { hostIn } from "../../src/main/base/host.fixture.ts";
import { runProgram } from "../../src/main/base/programs/run-program.ts";
import { createSocketServer } from "../../src/main/base/sockets/socket-server.ts";
import { agentToolsDir, toolScript } from "../../src/main/base/tool-scripts.ts";
import { serveSite } from "../site.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const ROUNDS = 15;
const MOST_STARTS = 1.5;
const MOST_CLICK_MS = 400;

const LIST = `<title>List</title><h1>0</h1><button onclick="document.querySelector('h1').textContent++">Add</button>
  ${"<p>Some words with <a href='/'>a link</a></p>".repeat(50)}`;

export async function measure(): Promise<Figure[]> {
  const dataDir = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
  const site = await serveSite({ "/": LIST });
  const { engine, close } = openEngine();
  const server = createSocketServer(hostIn(dataDir, { dataDir }), {
    name: "browser.sock",
    label: "browser",
    maxRequestChars: 10_000,
    maxAnswerMs: 60_000,
    answer: (asked) => engine.run("chat", fieldsOf(asked)),
  });
  try {
    await server.open();
    await engine.run("chat", { steps: [{ action: "goto", url: site.url("/") }] });
    const env = { TAMSEL_BROWSER_SOCK: server.path(), TAMSEL_BROWSER_CHAT: "chat" };
    const timed = async (args: string[]) => {
      const begun = performance.now();
      await runProgram({ command: process.execPath, args, env }, { timeoutMs: 60_000 });
      return performance.now() - begun;
    };
    const script = toolScript(agentToolsDir(BUILD), "tamsel-browser-cli");
    const times = { start: [] as number[], command: [] as number[], click: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      times.start.push(await timed(["-e", "0"]));
      times.command.push(await timed([script, "console"]));
      const begun = performance.now();
      await engine.run("chat", { steps: [{ action: "click", selector: "button" }] });
      times.click.push(performance.now() - begun);
    }

    const median = (name: keyof typeof times) => percentile(times[name], 0.5);
    const [start, command, click] = [median("start"), median("command"), median("click")];
    return [
      {
        what: "a browser command, from its start to its end",
        measured: ms(command),
        against: `at most ${MOST_STARTS} times a bare Node, which takes ${ms(start)}`,
        holds: command <= start * MOST_STARTS,
      },
      {
        what: "a click with the page's new outline",
        measured: ms(click),
        against: `at most ${MOST_CLICK_MS} ms`,
        holds: click <= MOST_CLICK_MS,
      },
    ];
  } finally {
    server.close();
    site.close();
    await close();
    rmSync(dataDir, { recursive: true, force: true });
  }
}
