import assert from "node:assert/strict";
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { openStage } from "../../../stand-ins/stage.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { askApp } from "../base/sockets/socket-client.ts";
import { agentsFor, onDisk } from "../turns/agents.fixture.ts";
import type { AgentCommand } from "./agent-command.ts";
import { writeToolCommand } from "./commands-folder.ts";
import { greet, LIMITS, openGreet } from "./greet.fixture.ts";

const POSIX = { skip: process.platform === "win32" };

async function withGreet(t: TestContext, others?: AgentCommand[]) {
  const opened = await openGreet(scratchFolder(t), others);
  t.after(opened.close);
  return opened;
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

test(
  "an agent that only reads has the commands that say what it may ask, and nothing else",
  POSIX,
  async (t) => {
    const asked: unknown[] = [];
    const paint: AgentCommand = {
      name: "tamsel-paint",
      wrapperComment: ["Paints."],
      variables: () => ({ TAMSEL_PAINT: "red" }),
      socket: {
        ...greet.socket!,
        name: "agent-paint.sock",
        prefix: "TAMSEL_PAINT",
        answer: (to) => asked.push(to),
      },
    };
    const { tools, participants } = await withGreet(t, [paint]);
    const app = agentsFor(t, { participants });
    const chat = await app.newChat({ mode: "planner" });
    const answers: unknown[] = [];
    app.engine.next.push(async ({ options: { env = {} } }) => {
      const { TAMSEL_GREET_SOCK: greets = "", TAMSEL_GREET_CHAT: id, TAMSEL_GREET_KEY: key, PATH = "" } = env;
      const [commands = ""] = PATH.split(":");
      answers.push(
        readdirSync(commands),
        Object.keys(env).filter((name) => name.includes("PAINT")),
      );
      const paints = greets.replace("greet", "paint");
      for (const [path, who] of [
        [greets, "Ada"],
        [greets, "everybody"],
        [paints, "Ada"],
      ] as const) {
        const reply = await askApp(path, { chat: id, key, who }, LIMITS);
        answers.push(reply.ok && reply.answer);
      }
      return undefined;
    });
    await app.zp.chatSend({ ...chat, text: "Plan" });

    const refused = (what: string) => ({
      ok: false,
      error: `REFUSED. You only read and plan in this turn, so nothing of this was done. What works: ${what}.`,
    });
    assert.deepEqual(answers, [
      ["quenbar-greet", "tamsel-greet"],
      [],
      [{ who: "Ada" }, chat.chatId],
      refused("greeting one person"),
      refused("nothing of this command"),
    ]);
    assert.deepEqual(asked, []);
    const knows = (onlyReads: boolean) => tools.offered({ onlyReads }).map(({ name }) => name);
    assert.deepEqual([knows(true), knows(false)], [["tamsel-greet"], ["tamsel-greet", "tamsel-paint"]]);
  },
);

test(
  "what a Planner leaves running has no command once its turn is over, also while a later one builds",
  POSIX,
  async (t) => {
    const { participants } = await withGreet(t);
    const app = agentsFor(t, { participants });
    const chat = await app.newChat();
    let env: Record<string, string | undefined> = {};
    const mayGreet: boolean[] = [];
    const greetAs = async () => {
      const request = { chat: env.TAMSEL_GREET_CHAT, key: env.TAMSEL_GREET_KEY, who: "Ada" };
      const asked = await askApp(env.TAMSEL_GREET_SOCK ?? "", request, LIMITS);
      mayGreet.push(!JSON.stringify(asked).includes("Planner turn that you work for is over"));
    };
    app.engine.next.push(
      async (agent) => {
        env = agent.options.env ?? {};
        await greetAs();
        return undefined;
      },
      greetAs as () => Promise<undefined>,
    );
    await app.zp.chatSend({ ...chat, text: "Plan", settings: { mode: "planner" } });
    await greetAs();
    await app.zp.chatSend({ ...chat, text: "Build", settings: { mode: "build" } });
    assert.deepEqual(mayGreet, [true, false, false]);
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
  const program = { execPath: "C:\\Old\\node.exe", toolsDir: "tools" };
  const place = { os: "win32", folder, ...program, onlyReads: false } as const;
  writeToolCommand(place, greet);

  const wrapper = writeToolCommand({ ...place, execPath: "C:\\100%PATH%\\node.exe" }, greet);

  assert.equal(wrapper, join(folder, "tamsel-greet.cmd"));
  assert.equal(
    readFileSync(wrapper, "utf8").split("\r\n").at(-2),
    `"C:\\100%%PATH%%\\node.exe" "${join("tools", "tamsel-greet-cli.mjs")}" %*`,
  );

  // In another code page than the file's, these letters would name another folder.
  writeToolCommand({ ...place, execPath: "C:\\Jürgen\\node.exe", toolsDir: "C:\\Jürgen\\tools" }, greet);
  assert.match(readFileSync(wrapper, "utf8"), /^"%TAMSEL_NODE%" "%TAMSEL_TOOLS%.tamsel-greet-cli.mjs" %\*/m);
});
