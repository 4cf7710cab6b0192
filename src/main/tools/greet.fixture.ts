/** A whole agent command, for tests. */
import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { writeWhole } from "../base/files/whole-file.ts";
import { hostIn } from "../base/host.fixture.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { type AgentCommand, createTools } from "./index.ts";

export const LIMITS = { timeoutMs: 20_000, maxAnswerChars: 1000 };
const CLIENT = pathToFileURL(join(import.meta.dirname, "../base/sockets/socket-client.ts")).href;
const GREET_SCRIPT = `import { askAsChat } from ${JSON.stringify(CLIENT)};
const asked = await askAsChat("TAMSEL_GREET", { who: process.argv[2] }, ${JSON.stringify(LIMITS)});
console.log(process.env.TAMSEL_GREETING, JSON.stringify(asked.answer), process.env.TAMSEL_GREET_KEY);`;

export const greet: AgentCommand = {
  name: "tamsel-greet",
  reads: ({ who }) => who !== "everybody" || "greeting one person",
  olderNames: ["quenbar-greet"],
  wrapperComment: ["Written by Tamsel. Greets."],
  variables: () => ({ TAMSEL_GREETING: "Hello" }),
  socket: {
    name: "agent-greet.sock",
    label: "greet",
    prefix: "TAMSEL_GREET",
    maxRequestChars: 1000,
    maxAnswerMs: 20_000,
    answer: (request, { chatId }) => [request, chatId],
  },
};

/** The app lies in a folder whose name a shell would expand and run. */
export async function openGreet(folder: string, others: AgentCommand[] = []) {
  const resourcesPath = join(folder, "it's $HOME `touch ran` 100%PATH%");
  const execPath = join(resourcesPath, "node");
  const log: string[] = [];
  writeWhole(toolScript(agentToolsDir(resourcesPath), "tamsel-greet-cli"), GREET_SCRIPT);
  symlinkSync(process.execPath, execPath);
  const host = hostIn(folder, {
    desktop: { app: { execPath, resourcesPath } },
    log: (line) => log.push(line),
  });
  mkdirSync(host.dataDir);
  const tools = createTools(host, { commands: [greet, ...others] });
  const close = () => tools.quitSteps?.stopIntake?.sockets?.();
  await tools.startSteps?.serve?.sockets?.();
  return { tools, participants: [tools.participant], bin: join(host.dataDir, "agent-bin"), log, close };
}
