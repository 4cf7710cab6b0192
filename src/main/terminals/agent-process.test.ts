import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { hostOs } from "../base/system.ts";
import { AgentProcess } from "./agent-process.ts";

const AGENT = `
  console.log(process.env.CODEX_HOME, process.env.CLAUDECODE);
  process.stdin.once("data", (line) => console.error("You've hit your usage limit. " + JSON.stringify(String(line))));
  setInterval(() => {}, 1000);`;

test("an agent over pipes runs on its login, tells of its spent limit, and ends when it is told to", async (t) => {
  const host = { os: hostOs(), env: { ...process.env, CLAUDECODE: "1" } };
  const cwd = scratchFolder(t);
  const login = { cli: "codex", configDir: "/logins/two" } as const;
  const agent = new AgentProcess(host, { command: process.execPath, args: ["-e", AGENT], cwd, login });
  assert.throws(() => agent.send("Too early"), /ended/);
  const limit = once(agent, "quota-error");
  assert.ok(agent.start());
  assert.deepEqual(await once(agent, "stdout"), ["/logins/two undefined\n"]);
  agent.send("Hello");
  assert.deepEqual(await limit, [{ text: `You've hit your usage limit. "Hello\\n"\n`, login }]);
  const exit = once(agent, "exit");
  agent.kill();
  assert.equal(agent.isAlive, false);
  assert.deepEqual(await exit, [{ code: null, signal: "SIGTERM" }]);

  const missing = new AgentProcess(host, { command: "/nowhere/codex", cwd });
  const failure = once(missing, "error");
  missing.start();
  assert.match(String(await failure), /ENOENT/);
});
