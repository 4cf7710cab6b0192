import assert from "node:assert/strict";
import { copyFileSync, existsSync, readFileSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { AGENT_CLIS, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";
import type { AgentShell } from "./agent-shell.ts";
import { SYSTEM_PATH, scratchComputer } from "./computer.fixture.ts";
import { shellQuote } from "./posix-line.ts";

const WORDS = ["-p", 'it\'s "$HOME" `id` 100%\nnext line 🙂', ""];
const TELL =
  "console.log(JSON.stringify({ words: process.argv.slice(2), flags: process.execArgv, env: process.env }))";

function installs(t: TestContext) {
  const computer = scratchComputer(t);
  const { script, write, link } = computer;
  const teller = write("tell.cjs", TELL);
  const tell = `exec ${shellQuote(process.execPath)} ${shellQuote(teller)} "$@"`;

  /** A node that signs what it runs. */
  const node = (folder: string, name: string) =>
    script(`${folder}/node`, `WHICH_NODE=${name} exec ${shellQuote(process.execPath)} "$@"`);

  function npmPackage(prefix: string, command: string, shebang = "#!/usr/bin/env node") {
    write(`${prefix}/lib/node_modules/@maker/cli/bin/cli.cjs`, `${shebang}\n${TELL}`);
    return link(`${prefix}/bin/${command}`, "../lib/node_modules/@maker/cli/bin/cli.cjs");
  }
  return { ...computer, tell, node, npmPackage };
}

async function start(shell: AgentShell, name: string, own: Environment = {}, lead: string[] = []) {
  await shell.warmLoginPath();
  const launch = shell.launchFor(name, [...lead, ...WORDS], own);
  assert.ok(launch.ok);
  const { ok, stdout, stderr } = await runProgram(launch, { timeoutMs: 60_000 });
  assert.ok(ok, stderr);
  const told: { words: string[]; flags: string[]; env: Record<string, string> } = JSON.parse(stdout);
  assert.deepEqual(told.words, WORDS);
  return { ...told, launch, path: told.env.PATH!.split(":") };
}

test("a native program starts with its words, its own variables and the user's PATH", async (t) => {
  const { home, place, write, tell, openShell } = installs(t);
  copyFileSync("/bin/sh", place(".local/bin/claude"));
  write(".profile", 'PATH="$HOME/tools:/usr/bin:/bin"');
  const shell = openShell({
    PATH: `${SYSTEM_PATH}:/given/to/the/app`,
    CLAUDECODE: "1",
    CLAUDE_CODE_ENTRYPOINT: "cli",
    TAMSEL_MEETINGS_DB: "/of/another/turn",
    TAMSEL_CONNECTORS_CAPABILITY: "of another turn",
    TAMSEL_CLOUD_API_KEY: "the app's",
    TAMSEL_DEV_CLOUD_API_KEY: "the app's",
    QUENBAR_CLOUD_API_KEY: "the app's",
    TAMSEL_CLOUD_URL: "https://user:password@cloud.test",
    TAMSEL_DEVTOOLS_PORT: "9333",
    CLAUDE_CODE_GIT_BASH_PATH: "kept",
    CLAUDE_CONFIG_DIR: "/of/the/app",
  });

  const own = { PATH: "/chat/commands", CLAUDE_CONFIG_DIR: "/login", CLAUDE_CODE_OWN: "kept" };
  const { env, path } = await start(shell, "claude", own, ["-c", tell, "claude"]);

  assert.deepEqual(
    path.filter((folder) => !/^\/(opt|usr\/local)/.test(folder)),
    [
      "/chat/commands",
      join(home, "tools"),
      "/usr/bin",
      "/bin",
      join(home, ".local/bin"),
      "/given/to/the/app",
    ],
  );
  assert.deepEqual(
    Object.fromEntries(Object.entries(env).filter(([name]) => /^(CLAUDE|TAMSEL|QUENBAR)/.test(name))),
    { CLAUDE_CONFIG_DIR: "/login", CLAUDE_CODE_OWN: "kept", CLAUDE_CODE_GIT_BASH_PATH: "kept" },
  );
});

test("a key that the user has refused in a terminal is for Claude's commands, and not for Claude", async (t) => {
  const { script, write, tell, openShell } = installs(t);
  for (const name of ["claude", "codex"]) script(`.local/bin/${name}`, tell);
  const key = "sk-ant-api03-of-the-users-own-program";
  const answers = (kind: string) =>
    write(".claude.json", JSON.stringify({ customApiKeyResponses: { [kind]: [key.slice(-20)] } }));
  const shell = openShell({ ANTHROPIC_API_KEY: key });
  const keyOf = async (name: string, own = {}) => {
    const { env } = await start(shell, name, own);
    const run = { command: "/bin/sh", args: ["-c", `. "$CLAUDE_ENV_FILE"; echo "$ANTHROPIC_API_KEY"`], env };
    const inCommands = env.CLAUDE_ENV_FILE && (await runProgram(run, { timeoutMs: 60_000 })).stdout.trim();
    return [env.ANTHROPIC_API_KEY, inCommands];
  };

  assert.deepEqual(await keyOf("claude"), [key, undefined], "It was never asked.");
  answers("approved");
  assert.deepEqual(await keyOf("claude"), [key, undefined]);
  answers("rejected");
  assert.deepEqual(await keyOf("claude"), ["", key]);
  assert.deepEqual(await keyOf("codex"), [key, undefined]);
  const chosen = { ANTHROPIC_API_KEY: "chosen in the app" };
  assert.deepEqual(await keyOf("claude", chosen), Array(2).fill("chosen in the app"));
});

test("each of the CLIs is found in an install folder that no PATH names, and starts", async (t) => {
  const { script, tell, openShell } = installs(t);
  const commands = AGENT_CLIS.map((cli) => CLI_FACTS[cli].command);
  for (const command of commands) script(`.local/bin/${command}`, `export WHO=${command}\n${tell}`);
  const shell = openShell();
  const runs = await Promise.all(commands.map((command) => start(shell, command)));
  assert.deepEqual(
    runs.map(({ env }) => env.WHO),
    commands,
  );
});

test("a node script runs on the node of its own install, not on the first of the PATH", async (t) => {
  const { write, link, node, npmPackage, openShell } = installs(t);
  write(".profile", 'PATH="$HOME/first:$HOME/a prefix/bin:$HOME/nodeless/bin:$HOME/pinned/bin:$PATH"');
  node("first", "first");
  node("a prefix/bin", "beside");
  npmPackage("a prefix", "codex", "#!/usr/bin/env -S node --no-warnings");
  node("far/bin", "of-the-prefix");
  link(".local/bin/kimi", npmPackage("far", "kimi"));
  npmPackage("nodeless", "opencode");
  node("pinned/bin", "beside");
  // A script's first line can't name a path with spaces, as this checkout's may be.
  const pinned = join(scratchFolder(t), "node");
  symlinkSync(process.execPath, pinned);
  npmPackage("pinned", "grok", `#!${pinned}`);
  const shell = openShell();

  const runs = await Promise.all(["codex", "kimi", "opencode", "grok"].map((name) => start(shell, name)));
  assert.deepEqual(
    runs.map(({ env, flags }) => [env.WHICH_NODE, ...flags]),
    [["beside", "--no-warnings"], ["of-the-prefix"], ["first"], [undefined]],
  );
});

test("of two nvm versions the newer one runs, unless the user's shell chose the other", async (t) => {
  const { write, node, npmPackage, openShell } = installs(t);
  const [older, newer] = ["v20.11.1", "v22.3.0"].map((version) => {
    node(`.nvm/versions/node/${version}/bin`, version);
    return dirname(npmPackage(`.nvm/versions/node/${version}`, "muse"));
  });
  node(".nvm/versions/node/v24.0.0/bin", "holds-no-agent");

  const unaided = await start(openShell(), "muse");
  assert.equal(unaided.env.WHICH_NODE, "v22.3.0");
  assert.deepEqual(
    unaided.path.filter((folder) => folder.includes(".nvm")),
    [newer, older],
  );

  write(".profile", `PATH=${shellQuote(older!)}:"$PATH"`);
  assert.equal((await start(openShell(), "muse")).env.WHICH_NODE, "v20.11.1");
});

test("start-up files give variables, and neither replace a run's own nor come between it and its input", async (t) => {
  const { home, script, write, openShell } = installs(t);
  script(
    ".local/bin/agy",
    `read message; FOLDER=$(pwd) MESSAGE="$message" exec ${shellQuote(process.execPath)} -p \
    "JSON.stringify(process.env)"`,
  );
  write(
    ".profile",
    `echo Welcome
     export AWS_PROFILE=production REGION=eu CODEX_HOME=/usual CLAUDE_CODE_USE_BEDROCK=1
     export GIT_DIR="$HOME/.dotfiles" GIT_WORK_TREE="$HOME" GIT_AUTHOR_NAME=Ada
     export KEY='-----BEGIN-----
PATH=/not/a/path
-----END-----'
     echo 'Connect the VPN? '; read answer
     cd /; trap 'echo Goodbye' EXIT`,
  );
  const shell = openShell({
    CLAUDE_CODE_ENTRYPOINT: "cli",
    PWD: "/of/the/app",
    SHLVL: "3",
    GIT_INDEX_FILE: "/of/a/hook",
  });
  await shell.warmLoginPath();

  const own = { AWS_PROFILE: "staging", TOKEN: "hunter22" };
  const launch = shell.launchFor("agy", ["-p"], own);
  assert.ok(launch.ok);
  const { stdout } = await runProgram({ ...launch, cwd: home }, { timeoutMs: 60_000, input: "Hello\n" });
  const env: Environment = JSON.parse(stdout);
  const { FOLDER, MESSAGE, PWD, AWS_PROFILE, REGION, CODEX_HOME, KEY } = env;
  assert.deepEqual([FOLDER, PWD, MESSAGE], [home, home, "Hello"]);
  assert.deepEqual([AWS_PROFILE, REGION, CODEX_HOME], ["staging", "eu", "/usual"]);
  assert.equal(KEY, "-----BEGIN-----\nPATH=/not/a/path\n-----END-----");
  // These variables would lead git in every project to that repository.
  assert.deepEqual(
    Object.keys(env).filter((name) => name.startsWith("GIT_")),
    ["GIT_AUTHOR_NAME"],
  );
  assert.deepEqual([env.CLAUDE_CODE_USE_BEDROCK, env.CLAUDE_CODE_ENTRYPOINT], ["1", undefined]);
  // Everybody can read a command line.
  assert.deepEqual([launch.command, ...launch.args], [join(home, ".local/bin/agy"), "-p"]);
});

test("an agent's commands don't read the user's .bashrc", async (t) => {
  const { script, write, openShell } = installs(t);
  write(".bashrc", "echo Welcome");
  script(".local/bin/claude", "bash -c 'echo Done'");
  const launch = openShell().launchFor("claude", []);
  assert.ok(launch.ok);
  assert.equal((await runProgram(launch, { timeoutMs: 60_000 })).stdout, "Done\n");
});

test("a login in a home of its own is not led back by folders of the real one", async (t) => {
  const { home, write, openShell } = installs(t);
  write(".profile", 'export XDG_DATA_HOME="$HOME/.local/share" REGION=eu');
  const shell = openShell();
  await shell.warmLoginPath();
  const dataAndRegion = (own: Environment) => [shell.runEnv(own).XDG_DATA_HOME, shell.runEnv(own).REGION];
  assert.deepEqual(dataAndRegion({ HOME: home }), [join(home, ".local/share"), "eu"]);
  assert.deepEqual(dataAndRegion({ HOME: join(home, "login") }), [undefined, "eu"]);
});

test("a version manager's stand-in is never started, since the folder would choose the program", async (t) => {
  const { home, script, link, write, openShell } = installs(t);
  for (const name of ["claude", "node"]) script(`versions/bin/${name}`, "true");
  write("versions/bin/codex", "#!/usr/bin/env node");
  // The manager answers by the folder in which it is asked.
  script("manager/mise", '[ "$1" = which ] && echo "$PWD/versions/bin/$2"');
  for (const name of ["claude", "node", "kimi"]) link(`shims/${name}`, "../manager/mise");
  link("manager/asdf", "mise");
  script("asdf/codex", 'exec asdf exec "codex" "$@"');
  write(".profile", 'PATH="$HOME/shims:$HOME/asdf:$HOME/manager:$PATH"');
  const shell = openShell();
  await shell.warmLoginPath();
  const commandOf = (name: string) => {
    const launch = shell.launchFor(name, []);
    return launch.ok ? [launch.command, ...launch.args].map((word) => relative(home, word)) : launch.error;
  };
  assert.deepEqual(["claude", "codex", "kimi"].map(commandOf), [
    ["versions/bin/claude"],
    ["versions/bin/node", "versions/bin/codex"],
    "Your version manager names no kimi for your home folder",
  ]);
  // The user has installed it since.
  script("versions/bin/kimi", "true");
  await shell.warmLoginPath();
  assert.deepEqual(commandOf("kimi"), ["versions/bin/kimi"]);
  // An update takes the old version away.
  renameSync(join(home, "versions"), join(home, "newer"));
  script("manager/mise", 'echo "$PWD/newer/bin/$2"');
  await shell.warmLoginPath();
  assert.deepEqual(commandOf("claude"), ["newer/bin/claude"]);
});

test("a version manager is left in peace once an agent has gone with an old Node", async (t) => {
  const { home, script, link, write, openShell } = installs(t);
  const versions = [script("versions/claude", "true"), script("versions/node", "true")];
  script("manager/mise", 'echo "$2" >> "$HOME/asked"; echo "$HOME/versions/$2"');
  for (const name of ["claude", "node"]) link(`shims/${name}`, "../manager/mise");
  write(".profile", 'PATH="$HOME/shims:$PATH"');
  const shell = openShell();
  await shell.warmLoginPath();
  for (const gone of [versions[0]!, join(home, "shims/claude")]) rmSync(gone);
  for (let starts = 0; starts < 3; starts++) await shell.warmLoginPath();
  const asked = readFileSync(join(home, "asked"), "utf8").trim().split("\n");
  assert.deepEqual(asked.toSorted(), ["claude", "node", "node"]);
});

test("no agent is refused because the shell is slow, a manager fails once, or the user's own wrapper looks like one", async (t) => {
  const { home, script, link, write, openShell } = installs(t);
  const clock = turnedClock();
  const wait = (file: string) => `until [ -e "$HOME/${file}" ]; do sleep 0.02; done`;
  // This shell answers while the manager is being asked.
  const slow = script("slow", `echo > "$HOME/asked"; ${wait("failed")}; exec /bin/sh "$@"`);
  write(".profile", 'PATH="$HOME/shims:$PATH"');
  for (const name of ["claude", "grok"]) script(`versions/${name}`, "true");
  script(
    "bin/mise",
    `mkdir "$HOME/failed" 2>/dev/null && exit 1; ${wait("known")}; echo "$HOME/versions/$2"`,
  );
  link(".local/bin/claude", "../../bin/mise");
  link("shims/grok", "../bin/mise");
  const wrapper = script(".local/bin/codex", 'exec docker compose exec dev codex "$@"');
  const direnv = script(".local/bin/kimi", 'exec direnv exec . kimi "$@"');
  const shell = openShell({ SHELL: slow }, clock);
  const warmed = shell.warmLoginPath();
  await until(() => existsSync(join(home, "asked")));
  await clock.turn(10_000);
  await until(() => shell.loginPath().startsWith(join(home, "shims")));
  write("known", "");
  await warmed;
  assert.deepEqual(
    ["claude", "grok", "codex", "kimi"].map((name) => shell.launcherFor(name).command),
    [join(home, "versions/claude"), join(home, "versions/grok"), wrapper, direnv],
  );
});

test("what is not a program is passed over, and the failure names it", async (t) => {
  const { place, openShell } = installs(t);
  const folder = dirname(dirname(place("tools/no-such-agent/a-folder")));
  const shell = openShell({ PATH: `${folder}:${SYSTEM_PATH}` });
  assert.deepEqual(shell.launcherFor("no-such-agent"), {
    command: "no-such-agent",
    args: [],
    resolved: "",
  });

  const launch = shell.launchFor("no-such-agent", []);
  assert.ok(launch.ok);
  assert.match((await runProgram(launch, { timeoutMs: 60_000 })).stderr, /no-such-agent/);
});

test("a cursor-agent that leads into Grok's folder is refused", (t) => {
  const { script, link, openShell } = installs(t);
  link(".local/bin/cursor-agent", script(".grok/bin/agent", "true"));
  assert.deepEqual(openShell().launchFor("cursor-agent", []), {
    ok: false,
    error: "The Cursor command points to Grok. Reinstall Cursor in Settings, Agents.",
  });
});
