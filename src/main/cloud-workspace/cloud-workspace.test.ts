/** The built worker as a real process, driven as the cloud service drives it. */
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { BUILD } from "../../../scripts/build.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { provideBuild } from "../../../test/build.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import type { CloudEvent } from "./event-log.ts";
import type { CloudRequestRecord, CloudWorkerConfig } from "./requests.ts";

const LINUX = { skip: process.platform !== "linux" };
const TOKEN = "0123456789abcdef".repeat(2);
const script = (name: string) => toolScript(agentToolsDir(BUILD), `agent-cloud-${name}`);

async function openWorkspace(t: TestContext, more: Partial<CloudWorkerConfig> = {}, env = {}) {
  await provideBuild();
  t.after(() => end("SIGTERM"));
  const root = scratchFolder(t);
  const file = join(root, "config.json");
  const config = {
    workspaceId: "w",
    token: TOKEN,
    port: 0,
    maxRuntimeMs: 600_000,
    root,
    stateDir: join(root, "state"),
    ...more,
  };
  let end = async (_signal: NodeJS.Signals): Promise<unknown> => null;

  /** False when the worker refuses to start. */
  async function start(): Promise<boolean> {
    writeFileSync(file, JSON.stringify({ ...config, port: 0 }));
    const worker = spawn(process.execPath, [script("worker"), file], {
      env: { ...process.env, OWN: "private", ...env },
    });
    const exited = once(worker, "exit");
    const [said] = await Promise.race([once(worker.stdout, "data"), exited]);
    if (said === 1) return false;
    config.port = Number(/port (\d+)\./.exec(String(said))![1]);
    writeFileSync(file, JSON.stringify(config));
    end = (signal) => Promise.all([worker.kill(signal), exited]);
    return true;
  }

  async function ask(path: string, body?: unknown, token = TOKEN) {
    const post = body !== undefined && { method: "POST", body: JSON.stringify(body) };
    const response = await fetch(`http://127.0.0.1:${config.port}${path}`, {
      headers: { authorization: `Bearer ${token}` },
      ...post,
    });
    const answer = (await response.json()) as {
      request: CloudRequestRecord;
      events: CloudEvent[];
      error?: string;
    };
    return { status: response.status, ...answer };
  }
  const post = (id: string, fields: object) =>
    ask("/requests", { id, chatId: "chat", kind: "command", ...fields });
  const finished = (id: string) =>
    until(async () => [(await ask(`/requests/${id}`)).request].find(({ status }) => status !== "running"));

  assert.ok(await start());
  return {
    start,
    ask,
    post,
    finished,
    root,
    end: (signal: NodeJS.Signals) => end(signal),
    run: (id: string, fields: object) => post(id, fields).then(() => finished(id)),
    saved: () => readFileSync(join(config.stateDir, "events.ndjson"), "utf8"),
    pidIn: (name: string) => until(() => Number(readFileSync(join(root, name), "utf8"))),
    control: (call: object) =>
      JSON.parse(
        execFileSync(process.execPath, [script("control"), file], {
          input: JSON.stringify(call),
          stdio: "pipe",
        }).toString(),
      ),
  };
}

test(
  "commands run one at a time, and their output is saved without secrets up to its limit",
  LINUX,
  async (t) => {
    const space = await openWorkspace(t, { maxOutputBytes: 20_000 });
    const cutToken = `printf ${TOKEN.slice(0, 9)}; sleep 0.3; echo ${TOKEN.slice(9)} "[$OWN]"`;
    assert.partialDeepStrictEqual(await space.run("a", { command: cutToken, verify: "exit 1" }), {
      status: "failed",
      result: { commandExitCode: 0, verifyExitCode: 1 },
    });
    const output = (await space.ask("/events")).events.map((event) =>
      event.kind === "output" ? event.text : "",
    );
    assert.equal(output.join(""), "[hidden] []\n");
    assert.deepEqual((await space.run("b", { command: "exit 2", verify: "true" })).result, {
      commandExitCode: 2,
      verifyExitCode: null,
    });
    assert.equal((await space.run("flood", { command: "seq 50000" })).status, "succeeded");
    assert.equal(space.saved().split('"output-limit"').length, 2);

    const stubborn = { command: "trap '' TERM; echo $$ > pid; sleep 600" };
    assert.equal((await space.post("c", stubborn)).status, 202);
    const answers = await Promise.all([
      space.post("c", stubborn),
      space.post("c", { command: "true" }),
      space.post("d", { command: "true" }),
      space.post("d", { command: " " }),
      space.post("d", { command: "x".repeat(100_000) }),
      space.ask("/events?after=999"),
      space.ask("/requests/none"),
      space.ask("/health", undefined, "f".repeat(32)),
    ]);
    assert.deepEqual(
      answers.map(({ status }) => status),
      [200, 409, 409, 400, 413, 400, 404, 401],
    );
    const pid = await space.pidIn("pid");
    assert.partialDeepStrictEqual(space.control({ method: "POST", path: "/requests/c/cancel" }), {
      status: 200,
    });
    assert.equal((await space.finished("c")).status, "stopped");
    await until(() => !isRunning(pid));
    assert.throws(() => space.control({ path: "/other" }), /Could not reach the Tamsel cloud worker\./);
  },
);

test(
  "a worker that is killed takes its command along, and the next one takes over its history",
  LINUX,
  async (t) => {
    const space = await openWorkspace(t);
    await space.post("a", { command: "echo $$ > pid; sleep 600" });
    const pid = await space.pidIn("pid");
    assert.equal(await space.start(), false);
    await space.end("SIGKILL");
    await until(() => !isRunning(pid));

    const lock = join(space.root, "state", "worker.lock");
    // The dead worker's number has gone to another process.
    writeFileSync(lock, JSON.stringify({ ...JSON.parse(readFileSync(lock, "utf8")), pid: process.pid }));
    appendFileSync(join(space.root, "state", "events.ndjson"), '{"kind":"outp');
    assert.ok(await space.start());
    assert.equal((await space.finished("a")).status, "interrupted");
    const { events } = await space.ask("/events?after=2");
    assert.deepEqual(
      events.map(({ seq, kind }) => `${seq} ${kind}`),
      ["3 request-finished", "4 worker-started"],
    );
    await space.end("SIGTERM");
    appendFileSync(join(space.root, "state", "events.ndjson"), '{"seq":9,"workspaceId":"w"}\n');
    assert.equal(await space.start(), false);
  },
);

test("a request that outlives its time is timed out", LINUX, async (t) => {
  const space = await openWorkspace(t, { maxRuntimeMs: 500 });
  assert.equal((await space.run("a", { command: "sleep 600" })).status, "timed_out");
});

test("a chat's turns run on one session and one model, with the agent's key hidden", LINUX, async (t) => {
  const stage = openStage(["claude"]);
  const agentEnv = { ...stage.env, API_KEY: "sesame-sesame" };
  const space = await openWorkspace(t, { agentEnv, enabledAgents: ["claude"] }, stage.env);
  t.after(() => stage.close());
  stage.play({ claude: { turns: [[{ shell: "echo the key is $API_KEY" }], [{ say: "Again." }]] } });
  const turn = { kind: "turn", choiceId: "claude:claude-haiku-4-5", text: "Hello" };

  const first = await space.run("a", turn);
  assert.equal(first.status, "succeeded", JSON.stringify(first));
  assert.match(space.saved(), /the key is \[hidden\]/);
  assert.doesNotMatch(space.saved(), /sesame/);
  assert.deepEqual((await space.run("b", turn)).result, first.result);
  assert.match(
    (await space.post("c", { ...turn, choiceId: "claude:other" })).error!,
    /Start a new cloud chat/,
  );
  assert.match((await space.post("c", { ...turn, choiceId: "codex:gpt" })).error!, /Connect this agent/);
});
