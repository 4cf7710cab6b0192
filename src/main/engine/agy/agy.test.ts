import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { AgentEvent } from "../agent-events.ts";
import { CHAT, puppetEngine, simpleWatch } from "../engine.fixture.ts";
import { agy } from "../rpc.fixture.ts";

const AGY = { ...CHAT, cwd: "/", choiceId: "agy:gemini-3.8-flash-medium" };
const RETRIED = "API error (attempt 1): UNAVAILABLE";

const words = (step_index: number, text_delta: string, state = "RUNNING") =>
  agy.step({ step_type: "agent_response", step_index, text_delta, state });

function brief(event: AgentEvent): string[] {
  if (event.kind === "usage" || event.kind === "delta") return [];
  return [Object.values(event).join(" ")];
}

test("what its records say", async () => {
  const usage = { input_tokens: 10, cache_read_tokens: 100, output_tokens: 1 };
  const call = { step_type: "tool", tool_info: { name: "run", parameters: { CommandLine: "ls" } } };
  const cases: [object[], string[]][] = [
    [[words(1, "Hel"), words(1, "lo", "DONE"), agy.result({ response: "Hello" })], ["text Hello"]],
    [
      [words(1, "One"), words(3, "Two"), agy.result()],
      ["text One", "text Two"],
    ],
    [[agy.result({ response: "a<system_message>\nb</SYSTEM_MESSAGE> c" })], ["text a c"]],
    [
      [words(1, "So"), agy.step({ ...call, state: "RUNNING" }), agy.step({ ...call, state: "ERROR" })],
      ["text So", "tool run ls"],
    ],
    [
      [agy.step({ usage, state: "RUNNING" }), agy.step({ usage, state: "DONE" })],
      ["context 111", "usage-live 10 1"],
    ],
    [
      [agy.result({ status: "error", error: RETRIED, response: "Done" })],
      ["text Done", `retry ${RETRIED} true`],
    ],
    [[agy.result({ status: "ERROR", error: RETRIED })], [`error ${RETRIED}`]],
    [[{ event: "init" }], []],
  ];
  for (const [records, expected] of cases) {
    const { cli, events } = await puppetEngine().begin(AGY);
    cli.print(...records);
    assert.deepEqual(events.flatMap(brief), expected);
  }
});

test("a new chat learns its conversation from the process started ahead, and unasked work ends a parked one", async () => {
  const { engine, begin, puppets, clock } = puppetEngine();
  await engine.createAgent(AGY).prewarm();
  puppets[0]!.print(agy.init);
  const { agent, cli } = await begin({ ...AGY, agentWatch: simpleWatch() });
  assert.deepEqual([puppets.length, agent.sessionId], [1, "s1"]);
  cli.print(agy.result());
  await clock.turn(100);
  assert.deepEqual([agent.busy, cli.signals], [false, []]);
  cli.print(agy.init);
  assert.deepEqual(cli.signals, ["SIGTERM"]);
});

test("a short pass is told its prompt on the input, where nobody reads it, and its process ends with it", async () => {
  const { begin, clock } = puppetEngine();
  const { cli, outcome } = await begin({ ...AGY, lean: true, standingSent: true }, "Pick a model");
  assert.deepEqual(cli.heard, [{ event: "user", message: { role: "user", content: "Pick a model" } }]);
  cli.print(agy.init, agy.result({ response: "Flash" }));
  await clock.turn(100);
  assert.deepEqual([(await outcome())?.ok, cli.signals], [true, ["SIGTERM"]]);
});

test("a start ahead on another model ends the chat's earlier process", async () => {
  const { engine, puppets } = puppetEngine();
  for (const choiceId of [AGY.choiceId, AGY.choiceId, "agy:gemini-3.7-flash-medium"])
    await engine.createAgent({ ...AGY, choiceId }).prewarm();
  assert.deepEqual(
    puppets.map(({ signals }) => signals),
    [["SIGTERM"], []],
  );
});

test("a cut that is told just after the result fails the turn, and names no minutes where there is no clock", async () => {
  const { begin, clock } = puppetEngine();
  const { cli, outcome, errors } = await begin(AGY);
  cli.print(agy.init, agy.result({ response: "Half" }));
  await clock.turn(99);
  cli.stderr.emit("data", "print timeout after 168h with turn in progress");
  await clock.turn(1);
  assert.partialDeepStrictEqual(await outcome(), { failure: "cli-limit" });
  assert.deepEqual(cli.signals, ["SIGTERM"]);
  assert.match(
    errors().join(),
    /^Gemini stopped at its time limit before it finished\. The answer above may/,
  );
});

test("only a new process that has printed nothing hands its turn to a one-shot run", async () => {
  const { engine, begin, puppets } = puppetEngine();
  const fresh = await begin(AGY);
  fresh.cli.close(2, "unknown flag");
  await setImmediate();
  assert.match(puppets[1]?.launch.args[0] ?? "", /^-p=Read /);
  puppets[1]!.close(1);

  await engine.createAgent(AGY).prewarm();
  const parked = await begin(AGY);
  parked.cli.close(2, "Broken");
  assert.deepEqual([(await parked.outcome())?.error, puppets.length], ["Broken", 3]);
});
