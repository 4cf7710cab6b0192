import assert from "node:assert/strict";
import { mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { openStage } from "../../stand-ins/stage.ts";
import { scratchFolder } from "../../test/folders.ts";
import { agentsFor, onDisk } from "../agents/agents.fixture.ts";
import { hostIn } from "../base/host.fixture.ts";
import { askApp } from "../base/socket-client.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { writeWhole } from "../base/whole-file.ts";
import type { ChatAddress } from "../contract/records/chat.ts";
import { writeToolCommand } from "./commands-folder.ts";
import { type AgentCommand, createTools } from "./index.ts";

const POSIX = { skip: process.platform === "win32" };
const LIMITS = { timeoutMs: 20_000, maxAnswerChars: 1000 };
const CLIENT = pathToFileURL(join(import.meta.dirname, "../base/socket-client.ts")).href;
const GREET_SCRIPT = `import { askAsChat } from ${JSON.stringify(CLIENT)};
const asked = await askAsChat("TAMSEL_GREET", { who: process.argv[2] }, ${JSON.stringify(LIMITS)});
console.log(process.env.TAMSEL_GREETING, JSON.stringify(asked.answer), process.env.TAMSEL_GREET_KEY);`;

const greet: AgentCommand = {
  name: "tamsel-greet",
  olderNames: ["quenbar-greet"],
  about: ["Written by Tamsel. Greets."],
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
async function withGreet(t: TestContext) {
  const folder = scratchFolder(t);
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
  const tools = createTools(host, { commands: [greet] });
  const close = () => tools.quitSteps?.stopIntake?.sockets?.();
  t.after(close);
  await tools.startSteps?.serve?.sockets?.();
  return { participants: [tools.participant], bin: join(host.dataDir, "agent-bin"), log, close };
}

const lastWords = (chat: ChatAddress) => onDisk(chat).messages.findLast(({ kind }) => kind === "text")?.text;

test(
  "an agent types a command at every turn of one process, and the app knows who asks",
  POSIX,
  async (t) => {
    const { participants, bin } = await withGreet(t);
    const stage = openStage();
    const app = agentsFor(t, { env: { ...process.env, ...stage.env }, participants });
    t.after(() => stage.close());
    const turns = [[{ shell: "tamsel-greet 'Zoë Ray'" }], [{ shell: "quenbar-greet again" }]];
    stage.play({ claude: { turns } });
    const chat = await app.newChat();

    await app.zp.chatSend({ ...chat, text: "One" });
    assert.equal(lastWords(chat), `Hello [{"who":"Zoë Ray"},"${chat.chatId}"] ••••••`);
    rmSync(bin, { recursive: true });
    await app.zp.chatSend({ ...chat, text: "Two" });

    assert.equal(lastWords(chat), `Hello [{"who":"again"},"${chat.chatId}"] ••••••`);
    const asked = stage.calls("claude").filter(({ input }) => /One|Two/.test(input.join("")));
    assert.equal(asked.length, 1);
  },
);

test("a socket answers only a chat that shows its own key", POSIX, async (t) => {
  const { participants } = await withGreet(t);
  const app = agentsFor(t, { participants });
  async function launched() {
    const address = await app.newChat();
    await app.zp.chatSend({ ...address, text: "Hi" });
    const { TAMSEL_GREET_SOCK = "", TAMSEL_GREET_KEY } = app.engine.last.options.env ?? {};
    return { ...address, path: TAMSEL_GREET_SOCK, key: TAMSEL_GREET_KEY };
  }
  const [one, other, deleted] = [await launched(), await launched(), await launched()];
  await app.zp.chatDelete(deleted);
  const answerTo = async (request: object) => {
    const asked = await askApp(one.path, request, LIMITS);
    return asked.ok && asked.answer;
  };

  assert.deepEqual(await answerTo({ chat: one.chatId, key: one.key }), [{}, one.chatId]);
  for (const request of [
    {},
    { chat: one.chatId },
    { chat: other.chatId, key: one.key },
    { chat: `../${one.chatId}`, key: one.key },
    { chat: deleted.chatId, key: deleted.key },
  ])
    assert.match(JSON.stringify(await answerTo(request)), /"ok":false.*does not know this chat/);
  assert.equal(statSync(one.path).mode & 0o777, 0o600);
});

test(
  "a turn runs without a socket that is down, and without a wrapper that can't be written",
  POSIX,
  async (t) => {
    const { participants, bin, log, close } = await withGreet(t);
    const app = agentsFor(t, { participants });
    const chat = await app.newChat();
    async function variablesOfTurn() {
      assert.equal((await app.zp.chatSend({ ...chat, text: "Hi" })).ok, true);
      return Object.keys(app.engine.last.options.env ?? {}).filter((name) => /GREET|^PATH/.test(name));
    }

    await close();
    assert.deepEqual(await variablesOfTurn(), ["PATH", "TAMSEL_GREETING"]);
    rmSync(bin, { recursive: true });
    writeFileSync(bin, "");
    assert.deepEqual(await variablesOfTurn(), []);
    assert.match(log.join("\n"), /tamsel-greet could not be installed/);
  },
);

test("Windows gets a batch twin in which no % is expanded, and an app that moved rewrites it", (t) => {
  const folder = scratchFolder(t);
  const place = { os: "win32", folder, execPath: "C:\\Old\\node.exe", toolsDir: "tools" } as const;
  writeToolCommand(place, greet);

  const wrapper = writeToolCommand({ ...place, execPath: "C:\\100%PATH%\\node.exe" }, greet);

  assert.equal(wrapper, join(folder, "tamsel-greet.cmd"));
  assert.equal(
    readFileSync(wrapper, "utf8").split("\r\n").at(-2),
    `"C:\\100%%PATH%%\\node.exe" "${join("tools", "tamsel-greet-cli.mjs")}" %*`,
  );
});
