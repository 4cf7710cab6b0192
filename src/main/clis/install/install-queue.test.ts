import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import type { AgentCli, InstallRow } from "../../../common/contract/records/clis.ts";
import { noAnalytics } from "../../base/host.fixture.ts";
import { scratchComputer } from "../launch/computer.fixture.ts";
import { installCommand } from "./install-one.ts";
import { InstallQueue } from "./install-queue.ts";
import { classifyFailure, tail } from "./installer-output.ts";
import { type Installers, serveInstallers } from "./installers.fixture.ts";
import { installFolder } from "./recipes.ts";
import { takeUpdateLock } from "./update-lock.ts";

/** The lines of an installer that leaves a program with this body. */
const leaves = (program: string, body: string) =>
  `mkdir -p "$(dirname ~/${program})"; printf '#!/bin/sh\\n%s\\n' '${body}' > ~/${program}; chmod +x ~/${program}`;

async function setUp(t: TestContext, installers: Installers, more: Record<string, string> = {}) {
  const computer = scratchComputer(t);
  const { host, env } = await serveInstallers(t, installers);
  const clock = turnedClock();
  const parts = {
    os: "linux" as const,
    env: { ...env, ...more },
    home: computer.home,
    shell: computer.openShell(),
    clock,
    analytics: noAnalytics,
  };
  const moves: InstallRow[] = [];
  const queue = new InstallQueue(parts, ({ rows }) => moves.push(...Object.values(rows)));
  const reaches = (cli: AgentCli, ...statuses: string[]) =>
    until(() => {
      const row = queue.state().rows[cli];
      return row && statuses.includes(row.status) ? row : undefined;
    }, `${cli} is ${statuses}`);

  /** Also sees that the lock is free. */
  async function ended(cli: AgentCli): Promise<Partial<Record<string, unknown>>> {
    const row = await reaches(cli, "installed", "failed", "cancelled");
    await until(() => !queue.state().running);
    const unlock = await takeUpdateLock(computer.home);
    assert.ok(unlock, "the lock is free");
    unlock();
    return row;
  }
  return { ...computer, host, parts, clock, queue, moves, reaches, ended };
}

test("installs run in the order asked, show their progress, and count once the program tells its version", async (t) => {
  const { queue, moves, ended, home } = await setUp(t, {
    "/cli/install.sh": `echo '==> Unpacking'; printf 'Downloading... 10.0 MB / 40.0 MB (25%%)'; ${leaves(".grok/bin/grok", '[ "$1" = version ] && echo 1.2.3')}`,
    "/codex/install.sh": `[ "$CODEX_NON_INTERACTIVE" = 1 ] && [ -e ~/.grok ] || exit 1; ${leaves(".local/bin/codex", "echo codex 4.5.6")}`,
  });
  queue.enqueue(["grok", "codex", "grok", "claude"]);
  queue.cancel("claude");
  assert.deepEqual(
    [(await ended("grok")).version, (await ended("codex")).path],
    ["1.2.3", join(home, ".local/bin/codex")],
  );
  assert.deepEqual(
    moves.findLast(({ id, status }) => id === "grok" && status === "installing"),
    {
      id: "grok",
      label: "Grok",
      status: "installing",
      step: "Unpacking",
      p: 0.25,
      done: "10.0 MB of 40.0 MB",
    },
  );
  assert.equal((await ended("claude")).status, "cancelled");
});

test("the installer and all that it unpacks lie where the app says, and are gone afterwards", async (t) => {
  const { queue, ended, home } = await setUp(t, {
    "/cli/install.sh": `dirname "$0" > ~/places; mktemp -d >> ~/places; ${leaves(".grok/bin/grok", "echo 1.2.3")}`,
  });
  queue.enqueue(["grok"]);
  assert.equal((await ended("grok")).status, "installed");
  const [script, unpacked] = readFileSync(join(home, "places"), "utf8").trim().split("\n");
  assert.deepEqual([dirname(script!), dirname(unpacked!)], [join(home, "scratch"), script]);
  assert.equal(existsSync(script!), false);
});

test("an install that fails says how, gives the command to run by hand, and runs nothing of a bad download", async (t) => {
  const harm = "touch ~/ran\n";
  const cases: [name: string, installer: Installers[string] | undefined, kind: string, detail: RegExp][] = [
    [
      "cut off",
      (reply) => reply.writeHead(200, { "content-length": 999 }).write(harm, () => reply.destroy()),
      "network",
      /^Could not download/,
    ],
    ["missing", undefined, "network", /404/],
    [
      "sent to plain HTTP",
      (reply) => reply.writeHead(302, { location: "http://localhost:1/x" }).end(),
      "network",
      /not a secure address/,
    ],
    ["a web page", `<!doctype html>\n${harm}`, "network", /not an installer/],
    ["no program", "echo All done", "wont-start", /^All done$/],
    [
      "a program that crashes",
      leaves(".local/bin/grok", "echo node 24.1.0; exit 1"),
      "wont-start",
      /node 24/,
    ],
    ["a full disk", "echo 'cp: No space left on device' >&2; exit 1", "disk", /No space/],
  ];
  for (const [name, installer, kind, detail] of cases) {
    const { queue, ended, host, home } = await setUp(t, installer ? { "/cli/install.sh": installer } : {});
    queue.enqueue(["grok"]);
    const row = await ended("grok");
    assert.deepEqual(
      [row.kind, row.command, existsSync(join(home, "ran"))],
      [kind, `curl -fsSL ${host}/cli/install.sh | bash`, false],
      name,
    );
    assert.match(String(row.detail), detail, name);
  }
});

test("an installer that hangs and ignores SIGTERM is killed, at Stop and at the time limit", async (t) => {
  for (const how of ["stop", "limit"]) {
    const stubborn = "trap '' TERM; sleep 600 & echo \"==> $!\"; wait";
    const { queue, ended, clock, moves } = await setUp(t, { "/install.sh": stubborn });
    queue.enqueue(["claude"]);
    const child = Number(
      await until(() => moves.map((row) => row.status === "installing" && row.step).find(Boolean)),
    );
    if (how === "stop") queue.cancel("claude");
    else await clock.turn(20 * 60_000);
    await clock.turn(2_000);
    const row = await ended("claude");
    if (how === "stop") assert.equal(row.status, "cancelled");
    else assert.match(`${row.kind} ${row.detail}`, /^network .*\nStopped after 20 minutes with no result\.$/);
    await until(() => !isRunning(child));
  }
});

test("an install waits for an update, can be cancelled meanwhile, and gives up after a quarter of an hour", async (t) => {
  const { queue, reaches, clock, home } = await setUp(t, { "/install.sh": "touch ~/ran" });
  t.after((await takeUpdateLock(home))!);
  queue.enqueue(["codex", "claude"]);
  await reaches("codex", "waiting-lock");
  queue.cancel("codex");
  await reaches("claude", "waiting-lock");
  await clock.turn(16 * 60_000);
  await reaches("claude", "failed");
  const { codex, claude } = queue.state().rows;
  assert.deepEqual(
    [codex?.status, claude?.status === "failed" && claude.kind, existsSync(join(home, "ran"))],
    ["cancelled", "busy", false],
  );
});

test("Cursor's installer leaves another CLI's `agent` alone, and its program must say that it is Cursor", async (t) => {
  const installer = `ln -sf ~/x/cursor-agent/versions/1/cursor-agent ~/.local/bin/agent; ${leaves(".local/bin/cursor-agent", "echo 1.2.3")}`;
  const { queue, ended, write, home } = await setUp(t, { "/install": installer });
  const agent = write(".local/bin/agent", "Grok's");
  queue.enqueue(["cursor"]);
  const { detail, command } = await ended("cursor");
  assert.equal(detail, "The installed command did not identify itself as Cursor.");
  assert.equal(readFileSync(agent, "utf8"), "Grok's");

  const curl = write("tools/curl", `#!/bin/sh\ncat <<'END'\n${installer}\nEND\n`);
  const env = { HOME: home, PATH: `${dirname(curl)}:${process.env.PATH}` };
  assert.equal(spawnSync("/bin/sh", ["-c", String(command)], { env }).status, 0);
  assert.equal(readFileSync(agent, "utf8"), "Grok's");
});

test("a CLI whose installer's host is not known is never queued", async (t) => {
  const { queue } = await setUp(t, {}, { TAMSEL_INSTALL_HOST_KIMI: "" });
  const { manual, rows, running } = queue.enqueue(["kimi"]);
  assert.deepEqual([manual, rows, running], [["kimi"], {}, false]);
});

test("on Windows the fetched file runs in the system's own PowerShell, and OpenCode is left to the user", async (t) => {
  const { parts } = await setUp(t, {});
  const shell = { ...parts.shell, runEnv: () => ({ systemroot: "D:\\Win", PSMODULEPATH: "seven" }) };
  const windows = { ...parts, os: "win32", home: "C:\\Users\\Jo", shell } as const;
  const { command, args, env } = installCommand("claude", "C:\\Jo's\\install.ps1", windows);
  assert.deepEqual(
    [command, env],
    ["D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe", { systemroot: "D:\\Win" }],
  );
  assert.match(args.at(-1)!, /Tls12; .* 'C:\\Jo''s\\install\.ps1' \| iex$/);
  assert.equal(installFolder("agy", windows), "C:\\Users\\Jo\\AppData\\Local\\agy\\bin");

  const queue = new InstallQueue(windows, () => {});
  assert.ok(queue.enqueue(["opencode"]).manual.includes("opencode"), "its row has no Install button");
  await until(() => !queue.state().running);
  const row = queue.state().rows.opencode;
  assert.deepEqual(row?.status === "failed" && [row.kind, row.command], [
    "unsupported",
    "https://opencode.ai/docs/",
  ]);
});

test("an installer's words are sorted by the first cause, and a line that was drawn over counts once", () => {
  const outputs = [
    "running scripts is disabled\nCould not resolve host",
    "404 Not Found",
    "410 Not Found",
    "file quarantined",
    "Permission denied",
  ];
  assert.deepEqual(
    outputs.map((output) => classifyFailure(output, 1)),
    ["blocked", "network", "failed", "antivirus", "denied"],
  );
  assert.equal(tail("1%\r50%\r100%\r\n\n  \nDone\n"), "100%\nDone");
});
