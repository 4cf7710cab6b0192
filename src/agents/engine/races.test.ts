/*
 * Plays seeded random chats against puppet processes and a clock that the test turns by hand. Each
 * chat runs its turns one after another in one engine, throws random moves at each, forces an end
 * if none came, and then checks the result against the events. What spans turns, such as requests
 * and allowed answers, is checked once the last turn is over. The endings go back to the test,
 * which counts them to see that chance reached each kind.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { seededRandom } from "../../../test/random.ts";
import { fieldsOf } from "../../rules/loose-json.ts";
import type { AgentEvent } from "./agent-events.ts";
import { CHAT, listenTo, type Puppet, puppetEngine, says, simpleWatch } from "./engine.fixture.ts";

const CHATS = 2500;
const TURNS_IN_A_CHAT = 3;

test("whatever races, every turn ends once, every card and join is settled once, and only the user says yes", async () => {
  const endings = new Map<string, number>();
  for (let seed = 1; seed <= CHATS; seed++) {
    const trace: string[] = [];
    // The trace is made out here so that it outlives a failed chat: the error then names the seed
    // and the moves up to the failure.
    const ended = await playChat(seed, trace).catch((error: Error) => {
      throw new Error(`Seed ${seed}: ${trace.join(", ")}\n${error.message}`, { cause: error });
    });
    for (const ending of ended) endings.set(ending, (endings.get(ending) ?? 0) + 1);
  }
  // Chance that only ever reaches one ending would prove nothing.
  for (const ending of ["ok", "released", "stopped", "timeout", "failed"]) {
    assert.ok((endings.get(ending) ?? 0) > 20, `Too few turns ended as ${ending}: ${[...endings].join(" ")}`);
  }
});

async function playChat(seed: number, trace: string[]): Promise<string[]> {
  const random = seededRandom(seed);
  const { engine, clock, puppets, faults } = puppetEngine();
  const agentWatch = random.pick([undefined, simpleWatch()]);
  const warm = random.below(5) > 0;
  const endings: string[] = [];
  let sessionId = "";
  let asked = 0;
  let allowed = 0;
  const requests: [Puppet, string][] = [];

  /** A process may ignore the terminate signal, and a child of it may hold its pipes after either. */
  function obeySignals(): void {
    for (const puppet of puppets.filter(({ exited }) => !exited)) {
      const dies = puppet.signals.includes("SIGKILL") || (puppet.signals.length > 0 && random.below(4) === 0);
      if (dies) puppet[random.pick(["exit", "close"] as const)](null);
    }
  }

  async function letEverythingEnd(): Promise<void> {
    // A signal may be sent only after some time has passed, so the puppets get a chance to obey
    // after each step.
    for (const ms of [3000, 2000, 3000]) {
      await clock.turn(ms);
      obeySignals();
    }
    await clock.turn(3000);
  }

  for (let number = 0; number < TURNS_IN_A_CHAT; number++) {
    const agent = engine.createAgent({
      ...CHAT,
      warm,
      agentWatch,
      sessionId,
      choiceId: random.pick(["claude:opus", "claude:opus", "claude:sonnet"]),
      timeoutMs: random.pick([0, 0, 5000]),
      fullPermissions: false,
      approval: random.pick(["ask", "auto", ""] as const),
    });
    const { events, all } = listenTo(agent);
    const joins = new Map<string, "accepted" | "taken back">();
    let stopAccepted = false;
    const stop = () => {
      // The call stands first so that every stop reaches the agent, and an accepted one stays true
      // when a later one is refused.
      stopAccepted = agent.stop() || stopAccepted;
    };
    agent.on("event", () => random.below(60) === 0 && stop());

    const cli = () => puppets.at(-1);
    // The record is built only for a living process. With no puppet yet, or an exited one, the
    // builder isn't called, so its side effects, such as counting a request, don't happen either.
    const print = (record: () => object) => () => cli()?.exited === false && cli()?.print(record());
    const moves: Record<string, () => unknown> = {
      init: print(() => says.init),
      text: print(() => says.text("Words")),
      result: print(() => says.result()),
      "another result": print(() => says.result()),
      "odd result": print(() =>
        random.pick([says.report(), says.result({ num_turns: 0 }), says.result({ is_error: true })]),
      ),
      background: print(() => random.pick([says.listed(["t"]), says.listed([]), says.started("t")])),
      "task ends": print(() => says.ended("t", random.pick(["completed", "stopped"]))),
      echo: print(() => says.echo(cli()?.heard.findLast((record) => record.uuid))),
      ask: print(() => {
        // In a chat that is not warm the counter stays at 0, so its requests all carry the id r0
        // and are not checked for answers.
        if (warm) requests.push([cli()!, `r${++asked}`]);
        return says.asks(`r${asked}`);
      }),
      "take a request back": print(() => {
        requests.pop();
        return { type: "control_cancel_request", request_id: `r${asked}` };
      }),
      "answer the app": print(() => {
        // This is undefined when the app has asked nothing, and it may name a request that was
        // answered before.
        const request_id = cli()?.heard.findLast(({ type }) => type === "control_request")?.request_id;
        const subtype = random.pick(["success", "success", "error"]);
        return {
          type: "control_response",
          response: { subtype, request_id, response: { cancelled: random.next() < 0.7 } },
        };
      }),
      decide() {
        const decision = random.pick(["allow", "deny", "cancel"]);
        const taken = agent.answerApproval(all("approval").at(-1)?.approval.requestId ?? "", decision);
        if (taken && decision === "allow") allowed++;
      },
      async join() {
        // The trace grew by one just before this move, so its length is an id that no other join
        // in the chat has.
        const id = `j${trace.length}`;
        if ((await agent.join({ id, text: "Also" })).ok) joins.set(id, "accepted");
      },
      unjoin() {
        const id = [...joins.keys()].at(-1) ?? "";
        // Not awaited, so that the taking back races with the moves that follow.
        void agent.unjoin(id).then(({ ok }) => ok && joins.set(id, "taken back"));
      },
      wait: () => clock.turn(random.pick([100, 2000, 3000, 10_000])),
      mishap: () =>
        random.pick([stop, stop, () => cli()?.exit(1), () => cli()?.close(random.pick([0, 1]))])(),
    };

    let results = 0;
    const sent = agent.send("Hello", { adopt: engine.hasAdoptable("claude", sessionId, "chat-1") });
    void sent.then(() => results++);
    for (let left = random.below(25); left > 0; left--) {
      const [name, move] = random.pick(Object.entries(moves));
      trace.push(name);
      await move();
      obeySignals();
    }
    // Lets a turn that ended on the last move report its result before the loop decides to force
    // an end.
    await clock.turn(0);
    // Twice, because a process that dies while its model is switched is replaced.
    for (let tries = 0; tries < 2 && results === 0; tries++) {
      trace.push("the end");
      random.pick([stop, () => cli()?.exit(0)])();
      await letEverythingEnd();
    }
    assert.equal(results, 1, "The turn did not end.");

    const result = await sent;
    assert.equal(agent.busy, false);
    assert.equal(result.stopped ?? false, stopAccepted);
    // An error text is due exactly when the turn neither succeeded nor was stopped. A timeout, for
    // example, must bring one.
    assert.equal(result.error === "", result.ok || stopAccepted);
    assert.equal(all("done").length, result.nothing ? 0 : 1);
    assert.equal(events.at(-1)?.kind ?? "done", "done");
    // Sorted, because cards may close in another order than they opened. A card left open or
    // closed twice makes the lists differ.
    assert.deepEqual(
      all("approval-closed")
        .map(({ requestId }) => requestId)
        .sort(),
      all("approval")
        .map(({ approval }) => approval.requestId)
        .sort(),
    );
    for (const [id, fate] of joins) assert.equal(outcomesOf(id, events), fate === "accepted" ? 1 : 0);
    sessionId = agent.sessionId;
    const failure = result.error === "timeout" ? "timeout" : "failed";
    // The order decides where several hold: a turn that left agents running counts as released
    // even if it is also ok.
    endings.push(result.agentsLeft ? "released" : result.ok ? "ok" : result.stopped ? "stopped" : failure);
    trace.push("NEXT TURN");
  }

  const replies = (puppet: Puppet) => puppet.heard.map(({ response }) => fieldsOf(response));
  const yeses = puppets.flatMap(replies).filter(({ response }) => fieldsOf(response).behavior === "allow");
  // An upper bound only: fewer yeses may reach a puppet than the user gave, but never more.
  assert.ok(yeses.length <= allowed, "Something was allowed that the user did not allow.");
  const waitsForAdoption = engine.hasAdoptable("claude", sessionId, "chat-1");
  for (const [puppet, id] of requests) {
    const answers = replies(puppet).filter(({ request_id }) => request_id === id).length;
    // A request may go without an answer if its process is gone or was signalled, or if the last
    // turn can still be adopted. Two answers fail in any case.
    const mayGoUnanswered = puppet.exited || puppet.signals.length > 0 || waitsForAdoption;
    assert.ok(answers === 1 || (answers === 0 && mayGoUnanswered), `${id} got ${answers} answers.`);
  }

  // Awaited only further down, because the puppets exit while the clock is turned. Waiting here
  // first could hang.
  const closed = engine.closeAll();
  await letEverythingEnd();
  assert.ok(puppets.every(({ exited }) => exited));
  await closed;
  assert.equal(clock.waiting(), 0);
  assert.deepEqual(faults, []);
  return endings;
}

/**
 * Either kind of event settles a join, so both are counted together, and a join that was both
 * taken and returned gives 2 and fails.
 */
function outcomesOf(id: string, events: AgentEvent[]): number {
  return events.filter(
    (event) => (event.kind === "joined" || event.kind === "join-returned") && event.id === id,
  ).length;
}
