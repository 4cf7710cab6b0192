/** The real Codex when a turn is cut short, or its service or its thread is not there. */
import assert from "node:assert/strict";
import { globSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { isRunning } from "../../processes.ts";
import { until } from "../../until.ts";
import type { RealCase, RealComputer } from "../computer.ts";
import { conversationOf } from "../model-server.ts";
import { USAGE } from "./codex-wire.ts";

const HELLO = { Hello: [[{ say: "Hello." }]] };

const FOR_GOOD = "echo $$ > pid; while :; do sleep 1; done";
const LONG = { "Work for long": [[{ run: FOR_GOOD }]] };

const charged = (pc: RealComputer) =>
  pc.saved().messages.flatMap((row) => (row.kind === "meta" ? (row.usage?.input ?? 0) : []));

/** Waits for the command to run, does what ends it, and waits for its end. */
async function endsCommand(pc: RealComputer, end: () => Promise<unknown>): Promise<void> {
  const pid = await until(() => Number(pc.file("pid")));
  await end();
  await until(() => !isRunning(pid), "the command's end");
}

export const CASES: Record<string, RealCase> = {
  async "Stop ends the command of a one-shot run"(open) {
    const pc = await open({ script: LONG, env: { TAMSEL_CODEX_EXEC: "1" } });
    void pc.send("Work for long");
    await endsCommand(pc, () => pc.app().zp.chatStop(pc.chat));
  },

  async "quitting ends a command that a finished turn has left running"(open) {
    const leave = { tool: "exec_command", input: { cmd: FOR_GOOD, yield_time_ms: 500 } };
    const pc = await open({ script: { Serve: [[leave], [{ say: "It runs." }]] } });
    given(await pc.send("Serve"));
    await endsCommand(pc, () => pc.restart());
  },

  async "a command that a turn has left running is listed, and its end is told"(open) {
    const cmd = "until [ -e over ]; do sleep 0.1; done";
    const leave = { tool: "exec_command", input: { cmd, yield_time_ms: 500 } };
    const pc = await open({
      script: { Serve: [[leave], [{ say: "It runs." }]], "Background command": [[{ say: "It is done." }]] },
    });
    given(await pc.send("Serve"));
    assert.deepEqual(
      pc
        .helpers()
        .list()
        .map(({ name, running }) => [name, running]),
      [[cmd, true]],
    );
    pc.write("over", "");
    await until(() => pc.rows().includes("text: It is done."));
  },

  async "Stop tells of a command that an earlier turn has left running, and so does an edit"(open) {
    const leave = { tool: "exec_command", input: { cmd: FOR_GOOD, yield_time_ms: 500 } };
    const pc = await open({
      script: { ...HELLO, ...LONG, Serve: [[leave], [{ say: "It runs." }]] },
    });
    const told = () => pc.rows().filter((row) => row.endsWith("was stopped along with its agent.")).length;
    const cut = async (end: () => Promise<unknown>) => {
      rmSync(join(pc.project, "pid"), { force: true });
      given(await pc.send("Serve"));
      await endsCommand(pc, end);
    };
    await cut(async () => {
      rmSync(join(pc.project, "pid"));
      const turn = pc.send("Work for long");
      await until(() => pc.file("pid"));
      await pc.app().zp.chatStop(pc.chat);
      await turn;
    });
    assert.equal(told(), 1);

    await cut(async () => {
      given(await pc.send("Hello"));
      const { id } = pc.saved().messages.findLast(({ role }) => role === "user")!;
      given(await pc.app().zp.chatRewind({ ...pc.chat, messageId: id }));
    });
    assert.equal(told(), 2);
  },

  async "Stop ends the command of a helper too"(open) {
    const pc = await open({
      script: { ...LONG, Delegate: [[{ helper: "Work for long" }], [{ say: "Waiting.", until: "never" }]] },
    });
    void pc.send("Delegate");
    await endsCommand(pc, () => pc.app().zp.chatStop(pc.chat));
  },

  async "a limit, a busy model and a refused key end in their rows, and cost nothing"(open) {
    const pc = await open({
      script: { ...HELLO, Spent: ["usage-limit"], Busy: ["overloaded"], Locked: ["bad-key"] },
    });
    given(await pc.send("Hello"));
    await pc.restart();
    for (const text of ["Spent", "Busy", "Locked"]) assert.equal((await pc.send(text)).ok, false);
    const shown = pc.saved().messages.flatMap((row) => (row.kind === "error" && !row.resolved ? row : []));
    assert.deepEqual(
      shown.map(({ limit, signedOut }) => [limit?.transient, signedOut]),
      [
        [false, undefined],
        [true, undefined],
        [undefined, "codex"],
      ],
    );
    assert.match(shown[0]?.limit?.resetText ?? "", /^(\w+ )?at \d/);
    assert.deepEqual(charged(pc), [USAGE.input_tokens, 0, 0, 0]);
  },

  async "a full window and a dropped connection are told in the app's words"(open) {
    const full = { tool: "failed", input: { code: "context_length_exceeded", message: "Too long." } };
    const pc = await open({
      script: { ...HELLO, Long: [[full]], Drop: Array(20).fill([{ tool: "dropped", input: {} }]) },
    });
    for (const env of [undefined, { TAMSEL_CODEX_EXEC: "1" }]) {
      await pc.restart(env);
      assert.match((await pc.send("Long")).error ?? "", /^The conversation is too long for this model\./);
      assert.match((await pc.send("Drop")).error ?? "", /^The connection to Codex's service broke off\./);
      given(await pc.send("Hello"));
    }
    assert.doesNotMatch(pc.rows().join("\n"), /new thread|disconnected/);
  },

  async "a chat whose service can't be reached says so, and can be stopped"(open) {
    const pc = await open({ script: HELLO });
    pc.model.close();
    const turn = pc.send("Hello");
    await until(() => pc.rows().some((row) => /^error: Reconnecting/.test(row)));
    await pc.app().zp.chatStop(pc.chat);
    await turn;
  },

  async "a one-shot turn after kept ones is charged only its own tokens, and the context is read"(open) {
    const pc = await open({ script: HELLO });
    for (const text of ["Hello", "Hello"]) given(await pc.send(text));
    await until(() => pc.saved().contextWindowMeasured);
    assert.deepEqual([pc.saved().contextTokens, pc.saved().contextWindow], [USAGE.total_tokens, 258_400]);
    await pc.restart({ TAMSEL_CODEX_EXEC: "1" });
    given(await pc.send("Hello"));
    assert.deepEqual(charged(pc), Array(3).fill(USAGE.input_tokens));
  },

  async "a message added just before Stop comes back to the window, and never reaches the model"(open) {
    // For an added message Codex breaks off its answer, but not its wait for a command.
    const wait = { tool: "exec_command", input: { cmd: FOR_GOOD, yield_time_ms: 30_000 } };
    const pc = await open({ script: { ...HELLO, Wait: [[wait]] } });
    const turn = pc.send("Wait");
    await until(() => pc.file("pid"));
    given(await pc.app().zp.chatJoin({ ...pc.chat, id: "q-1", text: "And in blue" }));
    await pc.app().zp.chatStop(pc.chat);
    await turn;
    assert.ok(pc.app().events.some((event) => event.kind === "join-returned" && event.id === "q-1"));
    given(await pc.send("Hello"));
    assert.doesNotMatch(conversationOf(pc.model.received("Hello")[0]) + pc.rows(), /in blue/);
  },

  async "a thread that Codex has lost, or whose file a power cut has spoilt, is begun anew with the conversation"(
    open,
  ) {
    const harms: ((file: string) => void)[] = [
      (file) => rmSync(file),
      (file) => truncateSync(file, 0),
      (file) => writeFileSync(file, Buffer.alloc(statSync(file).size)),
    ];
    const pc = await open({ script: { ...HELLO, Remember: [[{ say: "Forty-two." }]] } });
    given(await pc.send("Remember"));
    for (const [at, harm] of harms.entries()) {
      await pc.restart();
      globSync(join(pc.home, ".codex", "sessions", "**", "*.jsonl")).forEach(harm);
      given(await pc.send("Hello"));
      assert.match(conversationOf(pc.model.received("Hello")[at]), /Forty-two\./);
    }
  },

  async "a thread that was opened ahead serves the chat's first message"(open) {
    const pc = await open({ script: HELLO });
    given(await pc.send("Hello"));
    const chat = await pc.app().newChat({ coderChoiceId: "codex:gpt-5.5" });
    given(await pc.app().zp.chatPrewarm(chat));
    await until(() => pc.app().log.includes(`[agent-prewarm] started chat=${chat.chatId}`));
    given(await pc.app().zp.chatSend({ ...chat, text: "Hello" }));
    assert.notEqual((await pc.app().open(chat)).sessionId, "");
  },
};
