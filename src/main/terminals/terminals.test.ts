import assert from "node:assert/strict";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";
import type { zpAgent } from "../../common/contract/agents.ts";
import type { PageObject } from "../../common/contract/operations.ts";
import type { PreparedSession } from "../../common/contract/records/project.ts";
import { hostIn } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { belongsTo } from "../projects/index.ts";
import { createTerminals, type ReviewedSession } from "./index.ts";
import { loginShell } from "./login-shell.ts";
import { terminalSize } from "./terminal-session.ts";

type Api = PageObject<typeof zpAgent.members>;
type Asked =
  `${"create" | "attach" | "close"}${"Shell" | "Terminal"}` | "listShells" | "listTerminals" | "shellIsBusy";

function open(t: TestContext, launchLine = 'echo "$WHO $WHAT"', env = {}) {
  const home = scratchFolder(t);
  const plain = hostIn(home);
  const pushes: { id: string; data?: string; status?: string }[] = [];
  const host = {
    ...plain,
    env: { ...plain.env, CLAUDECODE: "1", TERM: "dumb", TERM_SESSION_ID: "w0", ...env },
    pages: { ...plain.pages, push: (_: unknown, payload: unknown) => void pushes.push(payload as never) },
  };
  const sessions: ReviewedSession[] = [];
  const terminals = createTerminals(host, {
    reviews: {
      openSession(session) {
        sessions.push(session);
        return { turnEnded: async () => {} };
      },
    },
    clis: {
      coderCommand: () => launchLine,
      logins: {
        envFor: (cli, id) => ({ WHO: `${cli}/${id}`, CLAUDE_CONFIG_DIR: join(home, id) }),
      },
    },
    projects: {
      async prepareSession({ agentName, takenSlugs = [], repoPath }) {
        if (!agentName) return { ok: false, error: "Give the agent a name." };
        const session = {
          cwd: repoPath,
          repoPath,
          agentName,
          branchSlug: `b${takenSlugs.length}`,
          coderCli: "claude",
        };
        const launch = { env: { WHO: "session", WHAT: "prepared" }, worktrees: [] };
        return { ok: true, ...({ ...session, ...launch } as unknown as PreparedSession) };
      },
    },
  });
  const calls = callsFrom("dashboard", terminals.operations!);
  const quit = () => Promise.all(Object.values(terminals.quitSteps!.release!).map((step) => step()));
  t.after(quit);
  const output = (id: string) => pushes.map((push) => (push.id === id && push.data) || "").join("");
  return {
    home,
    terminals,
    sessions,
    pushes,
    quit,
    output,
    ask: <Name extends Asked>(name: Name, ...values: Parameters<Api[Name]>) =>
      calls.request(`zpAgent.${name}`, ...values) as ReturnType<Api[Name]>,
    tell: (name: string, payload: object) => calls.notice(`zpAgent.${name}`, payload),
    prints: (id: string, text: string) => until(() => output(id).includes(text), text),
  };
}

test("a shell starts at home with clean variables, follows a resize, and keeps its output when it has ended", async (t) => {
  const { ask, tell, prints, output, pushes, home } = open(t);
  const made = await ask("createShell", { cwd: "  " });
  assert.ok(made.ok);
  const { id } = made.shell;
  tell("writeShell", { id, data: 'echo "[$PWD $TERM $CLAUDECODE$TERM_SESSION_ID $(stty size)]"\r' });
  await prints(id, `[${home} xterm-256color  36 120]`);
  tell("resizeShell", { id, cols: 90, rows: "junk" });
  tell("writeShell", { id, data: "stty size; exit 3\r" });
  await until(() => pushes.at(-1)?.status === "ended");
  assert.match(output(id), /36 90\r\n.*\r\n\[process exited with code 3\]\r\n$/s);

  const replay = await ask("attachShell", id);
  assert.ok(replay.ok);
  assert.deepEqual([replay.status, replay.cols], ["ended", 90]);
  assert.equal(replay.chunks.map(({ data }) => data).join(""), output(id));
  await ask("closeShell", id);
  assert.deepEqual(await ask("attachShell", id), { ok: false, error: "Terminal session not found" });
});

const BASH = { skip: !existsSync("/bin/bash") && "needs bash" };

test(
  "a terminal opens in its folder wherever the user's start-up files end, and their prompt stays as set",
  BASH,
  async (t) => {
    const { ask, tell, prints, home } = open(t, undefined, { SHELL: "/bin/bash" });
    const cwd = join(home, "Jürgen's $shop");
    mkdirSync(cwd);
    const settings = {
      "cd /": "[unset]",
      'cd /; PROMPT_COMMAND="${PROMPT_COMMAND:+$PROMPT_COMMAND; }true"': "[:; true]",
      "cd /; PROMPT_COMMAND+=(true)": "[unset]",
    };
    for (const [profile, prompt] of Object.entries(settings)) {
      writeFileSync(join(home, ".profile"), profile);
      const made = await ask("createShell", { cwd });
      assert.ok(made.ok);
      tell("writeShell", {
        id: made.shell.id,
        data: `echo "<$PWD>[\${PROMPT_COMMAND-unset}]$(env | grep -c -e TAMSEL_FIRST -e PROMPT_COMMAND)"\r`,
      });
      await prints(made.shell.id, `<${cwd}>${prompt}0`);
    }
  },
);

test("a command that runs in front of a shell is told, and counts for the quit; a prompt doesn't", async (t) => {
  const { ask, tell, terminals } = open(t);
  const made = await ask("createShell", {});
  assert.ok(made.ok);
  const { id } = made.shell;
  const isBusy = async () => {
    const answer = await ask("shellIsBusy", id);
    return answer.ok && answer.busy;
  };
  tell("writeShell", { id, data: "sleep 60\r" });
  await until(isBusy);
  const commandsAtQuit = async () => {
    await Promise.all(Object.values(terminals.quitSteps!.requested!).map((look) => look()));
    return terminals.running!().commands;
  };
  // A busy computer may not tell in time.
  await until(async () => (await commandsAtQuit()) === 1);
  tell("writeShell", { id, data: "\x03" });
  await until(async () => !(await isBusy()));
  assert.equal(await commandsAtQuit(), 0);
  assert.equal((await ask("shellIsBusy", "gone")).ok, false);
});

test("a folder that is gone gets no shell", async (t) => {
  const { ask, home } = open(t);
  const made = await ask("createShell", { cwd: join(home, "gone") });
  assert.deepEqual(made, { ok: false, error: "Could not start the terminal process" });
  assert.deepEqual((await ask("listShells")).shells, []);
});

test("the quit ends a shell with the program that runs in it, and nothing more is pushed", async (t) => {
  const { ask, tell, output, quit, pushes } = open(t);
  const made = await ask("createShell", {});
  assert.ok(made.ok);
  const { id } = made.shell;
  tell("writeShell", { id, data: "sh -c 'echo pid$$.; exec sleep 600'\r" });
  const pid = Number(await until(() => /pid(\d+)\./.exec(output(id))?.[1]));
  const count = pushes.length;
  await quit();
  await until(() => !isRunning(pid));
  assert.equal(pushes.length, count);
});

test("an agent's terminal types its launch line on its login, counts for the quit, and ends at a sign-out", async (t) => {
  const { ask, prints, home, terminals } = open(t);
  assert.deepEqual(await ask("createTerminal", { cwd: home }), {
    ok: false,
    error: "Give the agent a name.",
  });
  const first = await ask("createTerminal", { cwd: home, title: " Ada ", accountId: "work" });
  const second = await ask("createTerminal", { cwd: home, agentName: "Ada" });
  await ask("createShell", {});
  assert.ok(first.ok && second.ok);
  assert.deepEqual([first.terminal.title, second.terminal.branchSlug], ["Ada", "b1"]);
  await prints(first.terminal.id, "claude/work prepared");
  assert.deepEqual(terminals.running!(), { terminals: 2, commands: 0 });

  await terminals.stopAgentTerminals();
  assert.deepEqual((await ask("listTerminals")).terminals, []);
  assert.equal((await ask("listShells")).shells.length, 1);
});

test("a launch line that is longer than a terminal takes runs whole", async (t) => {
  const { ask, prints, home } = open(t, `printf '${"•".repeat(2000)}' | wc -c`, { SHELL: "/bin/sh" });
  const made = await ask("createTerminal", { cwd: home, agentName: "Ada" });
  assert.ok(made.ok);
  await prints(made.terminal.id, "6000");
});

test("an agent's state is read from its own login's logs", async (t) => {
  const { ask, home } = open(t);
  const sessions = join(home, "work", "sessions");
  mkdirSync(sessions, { recursive: true });
  writeFileSync(
    join(sessions, "1.json"),
    JSON.stringify({ pid: process.pid, sessionId: "s", cwd: home, status: "busy" }),
  );
  await ask("createTerminal", { cwd: home, agentName: "Ada", accountId: "work" });
  await ask("createTerminal", { cwd: home, agentName: "Bob", accountId: "other" });
  const { terminals } = await ask("listTerminals");
  assert.deepEqual(
    terminals.map(({ agentWorking }) => agentWorking),
    [true, false],
  );
});

test("a reviewer's findings reach the agent as one message, and never the shell that it has left", async (t) => {
  const { ask, tell, home, sessions, prints, output } = open(t, "cat");
  const log = join(home, "work", "sessions");
  mkdirSync(log, { recursive: true });
  const setStatus = (status: string) =>
    writeFileSync(
      join(log, "1.json"),
      JSON.stringify({ pid: process.pid, sessionId: "s", cwd: home, status }),
    );
  setStatus("idle");
  const made = await ask("createTerminal", { cwd: home, agentName: "Ada", accountId: "work" });
  assert.ok(made.ok);
  const { id } = made.terminal;
  const { send } = sessions[0]!;
  const text = "Mend it\x1b[201~\rtouch it";
  await until(() => send(text));
  await prints(id, "[200~Mend it[201~touch it");
  await until(async () => {
    const answer = await ask("shellIsBusy", id);
    return answer.ok && answer.busy;
  });

  // The agent asks something in the middle of its next turn.
  setStatus("waiting");
  assert.equal(await send(text), false);
  setStatus("idle");
  tell("writeTerminal", { id, data: "\x04\x04" });
  await until(async () => !(await send("late")));
  assert.doesNotMatch(output(id), /late.*not found/s);
});

test("a terminal keeps its folder from moving, and a deleted project takes its agents' terminals along", async (t) => {
  const { ask, home, terminals } = open(t);
  const { worksIn, deleted } = terminals.folderUser;
  const [shop, blog] = [join(home, "shop"), join(home, "blog")];
  for (const folder of [join(shop, "src"), blog]) mkdirSync(folder, { recursive: true });
  await ask("createShell", { cwd: join(shop, "src") });
  assert.deepEqual([worksIn!(shop), worksIn!(blog)], ["terminal", undefined]);

  for (const spaceId of ["shop", "blog"])
    await ask("createTerminal", { cwd: join(home, spaceId), spaceId, agentName: "Ada" });
  const left = async () => (await ask("listTerminals")).terminals.map(({ spaceId }) => spaceId);
  const remove = (folder: string, worktreeId: string) =>
    deleted!({ projectIds: ["blog"], repoPaths: [], worktreeId, covers: belongsTo([folder], [shop]) });
  remove(join(blog, "row"), "row");
  assert.deepEqual(await left(), ["shop", "blog"]);
  remove(blog, "");
  assert.deepEqual([await left(), worksIn!(blog)], [["shop"], undefined]);
});

test("sizes and shells that can't be used fall back", () => {
  const sizes = [undefined, 0, -3, "abc", "80px", 9000].map((size) => terminalSize(size, 7));
  assert.deepEqual(sizes, [7, 7, 7, 7, 80, 500]);

  const canRun = (path: string) => !["/bin/zsh", "/opt/locked"].includes(path);
  const shellFor = (SHELL: string) => loginShell("linux", { SHELL }, canRun).command;
  assert.equal(shellFor("/usr/bin/fish"), "/usr/bin/fish");
  for (const odd of ["/bin/ba sh", "fish", "/bin/sh;rm", "/opt/locked"])
    assert.equal(shellFor(odd), "/bin/bash");
  assert.deepEqual(loginShell("win32", { SYSTEMROOT: "D:\\Win", SHELL: "/bin/sh" }), {
    command: "D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe",
    args: ["-NoLogo"],
  });
});
