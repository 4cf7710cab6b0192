import assert from "node:assert/strict";
import { test } from "node:test";
import { seededRandom } from "../../../test/random.ts";
import { denyEndsTurn } from "../../common/rules/approvals/approval-acp.ts";
import { AGENT_CLIS, type AgentCli } from "../../common/rules/clis/agent-clis.ts";
import type { AgentEvent } from "./agent-events.ts";
import { CHAT, listenTo, type Puppet, puppetEngine, simpleWatch } from "./engine.fixture.ts";
import { PLAYERS, type Player } from "./races.fixture.ts";

const TURNS_IN_A_CHAT = 3;

for (const id of AGENT_CLIS) {
  const player = PLAYERS[id];
  test(`${id}: whatever races, every turn ends once, every card and join is settled once, and only the user says yes`, async () => {
    const endings = new Map<string, number>();
    for (let seed = 1; seed <= player.chats; seed++) {
      const trace: string[] = [];
      const ended = await playChat(id, player, seed, trace).catch((error: Error) => {
        throw new Error(`Seed ${seed}: ${trace.join(", ")}\n${error.message}`, { cause: error });
      });
      for (const ending of ended) endings.set(ending, (endings.get(ending) ?? 0) + 1);
    }
    // Chance that only ever reaches one ending would prove nothing.
    for (const ending of ["answered", "stopped", "timeout", "failed", ...(player.endings ?? [])]) {
      assert.ok(
        (endings.get(ending) ?? 0) > 20,
        `Too few turns ended as ${ending}: ${[...endings].join(" ")}`,
      );
    }
  });
}

async function playChat(id: AgentCli, player: Player, seed: number, trace: string[]): Promise<string[]> {
  const random = seededRandom(seed);
  const { engine, clock, puppets, faults } = puppetEngine();
  const agentWatch = random.pick([undefined, simpleWatch()]);
  const warm = random.below(5) > 0;
  const endings: string[] = [];
  let sessionId = "";
  let allowed = 0;
  const requests: { puppet: Puppet; requestId: string; isOwed: boolean }[] = [];

  /** A process may ignore the terminate signal, and a child of it may hold its pipes after either. */
  function obeySignals(): void {
    for (const puppet of puppets.filter(({ exited }) => !exited)) {
      const dies = puppet.signals.includes("SIGKILL") || (puppet.signals.length > 0 && random.below(4) === 0);
      if (dies) puppet[random.pick(["exit", "close"] as const)](null);
    }
  }

  async function letEverythingEnd(): Promise<void> {
    for (const ms of [3000, 2000, 3000]) {
      await clock.turn(ms);
      obeySignals();
    }
    await clock.turn(3000);
  }

  for (let number = 0; number < TURNS_IN_A_CHAT; number++) {
    const agent = engine.createAgent({
      cwd: "/",
      ...CHAT,
      warm,
      agentWatch,
      sessionId,
      choiceId: random.pick(player.choiceIds),
      timeoutMs: random.pick([0, 0, 5000]),
      fullPermissions: false,
      approval: random.pick(["ask", "auto", ""] as const),
    });
    const { events, all } = listenTo(agent);
    const joins = new Map<string, "accepted" | "refused" | "taken back">();
    let stopAccepted = false;
    const stop = () => {
      stopAccepted = agent.stop() || stopAccepted;
    };
    agent.on("event", () => random.below(60) === 0 && stop());

    const cli = () => puppets.at(-1);
    const ifRunning = (act: (running: Puppet) => unknown) => () => cli()?.exited === false && act(cli()!);
    const lines = Object.entries(player.lines).map(([name, line]) => [
      name,
      ifRunning((running) => running.print(line(running, random))),
    ]);
    const moves: Record<string, () => unknown> = {
      ...Object.fromEntries(lines),
      ask: ifRunning((running) => {
        if (!player.asks) return;
        const request = { puppet: running, requestId: `r${requests.length}`, isOwed: player.isKept(running) };
        requests.push(request);
        running.print(...[player.asks(request.requestId)].flat());
      }),
      "take a request back": ifRunning((running) => {
        const request = requests.at(-1);
        if (!request || !player.takesBack) return;
        request.isOwed = false;
        running.print(player.takesBack(request.requestId));
      }),
      decide() {
        const decision = random.pick(["allow", "deny", "cancel"]);
        const taken = agent.answerApproval(all("approval").at(-1)?.approval.requestId ?? "", decision);
        if (taken && decision === "allow") allowed++;
      },
      // Not waited for, because Codex answers a join only in a move of its own.
      join() {
        const id = `j${trace.length}`;
        void agent.join({ id, text: "Also" }).then(({ ok }) => joins.set(id, ok ? "accepted" : "refused"));
      },
      unjoin() {
        const id = [...joins.keys()].at(-1) ?? "";
        void agent.unjoin(id).then(({ ok }) => ok && joins.set(id, "taken back"));
      },
      wait: () => clock.turn(random.pick([100, 2000, 3000, 10_000])),
      mishap: () =>
        random.pick([stop, stop, () => cli()?.exit(1), () => cli()?.close(random.pick([0, 1]))])(),
    };

    let results = 0;
    const adopt = engine.hasAdoptable(id, sessionId, "chat-1");
    const sent = agent.send("Hello", { adopt });
    void sent.then(() => results++);
    for (let left = random.below(25); left > 0; left--) {
      const [name, move] = random.pick(Object.entries(moves));
      trace.push(name);
      await move();
      for (let steps = player.carryOn ? random.below(4) : 0; steps > 0; steps--) {
        ifRunning((running) => player.carryOn?.(running, random))();
        await clock.turn(0);
      }
      obeySignals();
    }
    await clock.turn(0);
    // More than once, because a process that dies before it has the message is followed by another.
    for (let tries = 0; tries < 3 && results === 0; tries++) {
      trace.push("the end");
      random.pick([stop, () => cli()?.exit(0)])();
      await letEverythingEnd();
    }
    assert.equal(results, 1, "The turn did not end.");

    const result = await sent;
    assert.equal(agent.busy, false);
    // Some CLIs give up their turn at a denial, and Grok may cancel a turn that it began by itself.
    const wasDenied = all("approval-closed").some(({ outcome }) => outcome === "deny");
    const mayStopItself = player.cancelsItself || (denyEndsTurn(id) && (wasDenied || adopt));
    if (stopAccepted || !mayStopItself) assert.equal(result.outcome === "stopped", stopAccepted);
    assert.equal(!result.error, result.ok || result.outcome === "stopped");
    const hadNothingToReport = adopt && events.length === 0;
    assert.equal(all("done").length, hadNothingToReport ? 0 : 1);
    assert.equal(events.at(-1)?.kind ?? "done", "done");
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
    const ending = result.error === "timeout" ? "timeout" : result.outcome;
    endings.push("agentsLeft" in result ? "agents left" : ending);
    trace.push("NEXT TURN");
  }

  const yeses = requests
    .flatMap(({ puppet, requestId }) => player.answersTo(puppet, requestId))
    .filter(Boolean);
  assert.ok(yeses.length <= allowed, "Something was allowed that the user did not allow.");
  const waitsForAdoption = engine.hasAdoptable(id, sessionId, "chat-1");
  for (const { puppet, requestId, isOwed } of requests) {
    const answers = player.answersTo(puppet, requestId).length;
    const mayGoUnanswered = !isOwed || puppet.exited || puppet.signals.length > 0 || waitsForAdoption;
    assert.ok(answers === 1 || (answers === 0 && mayGoUnanswered), `${requestId} got ${answers} answers.`);
  }

  const closed = engine.closeAll();
  await letEverythingEnd();
  assert.ok(puppets.every(({ exited }) => exited));
  await closed;
  assert.equal(clock.waiting(), 0);
  assert.deepEqual(faults, []);
  return endings;
}

function outcomesOf(id: string, events: AgentEvent[]): number {
  return events.filter(
    (event) => (event.kind === "joined" || event.kind === "join-returned") && event.id === id,
  ).length;
}
