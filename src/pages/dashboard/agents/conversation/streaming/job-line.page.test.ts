import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { closing, exchange, said, tool, user } from "../../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { ChatProcesses, RunningJob } from "../../../../../common/contract/records/chat-work.ts";
import { secondly } from "../../../../design/motion.ts";
import { motionRest } from "../../../../design/resting-motion.ts";
import { redraw } from "../../model/redraw.ts";
import { refreshChatProcesses } from "../../model/sending/process-poll.ts";
import { approval } from "../../turns/approval/approval.fixture.ts";
import { all, ask, openWith, texts } from "../conversation.fixture.ts";
import { backgroundWords, jobWords } from "./job-words.ts";
import { tick } from "./working-line.ts";

const NOW = Date.now();
const NONE = { input: 0, output: 0 };
const job = (key: string, more: Partial<RunningJob> = {}): RunningJob => ({
  key,
  status: "running",
  startedAt: NOW - 252_000,
  lastOutputAt: 0,
  deadlineAt: NOW + 90_000,
  ...more,
});
const raw = { text: "Linking", kind: "raw", at: NOW - 38_000, tokens: { input: 50, output: 5 } } as const;
const label = () => texts(".agent-working-label").join();

function reports(processes: Partial<ChatProcesses>): Promise<void> {
  bridge.answer("chatProcesses", () => ({ ok: true, busy: false, jobs: [], ...processes }));
  return refreshChatProcesses();
}

test("the words for jobs and for background work", () => {
  const helper = { name: "", shell: false, startedAt: NOW };
  const lines = [
    jobWords([job("build__the-app", { status: "starting" })], NONE, NOW),
    jobWords([job("build", { progress: raw }), job("dev", { ready: true })], NONE, NOW),
    jobWords([job("dev", { ready: true })], NONE, NOW),
    backgroundWords([helper, helper, { ...helper, shell: true }], NOW),
    backgroundWords([{ ...helper, report: true }], NOW),
  ];
  assert.deepEqual(
    lines.map(({ label, meta }) => `${label} | ${meta.replace(/\s+/g, " ")}`),
    [
      "Starting: build the app | Running for 4m 12s · Waiting for first output",
      "build: Last output: Linking | Running for 4m 12s · Output updated 38s ago",
      "Server ready: dev | Up for 4m 12s",
      "Waiting for 2 background agents and 1 background command | Running for 0s · The agent continues as each one ends",
      "Waiting for the agent to report results | Waiting for 0s · The background work has ended; the agent will report its results",
    ],
  );
  assert.equal(lines[1]!.tip, "build: Time limit in 1m\ndev: Time limit in 1m");
});

test("the working line tells of the job while its turn only waits", async () => {
  const chatId = await openWith(exchange("Hello", "Hi."));
  const turn = await ask(chatId);
  await reports({ busy: true, jobs: [job("build", { label: "Build app", progress: raw })] });
  bridge.tell(chatId, { kind: "job-wait", waiting: true });
  await until(() => label() === "Build app: Last output: Linking");
  // What the job's summaries have cost stays in the turn's figures when it has ended.
  await reports({ busy: true });
  bridge.tell(chatId, { kind: "job-wait", waiting: false });
  await until(() => label().endsWith("…") && all(".agent-job-update").length === 0);
  await until(() => texts(".agent-working-meta")[0]!.endsWith("tokens so far 50 in / 5 out)"));
  turn.end();
});

test("a waiting job's clock moves with every tick, also while nobody has touched the page for long", async () => {
  await openWith([user("Build it"), said("Shall I go on?"), closing()]);
  const { setInterval } = window;
  const ticks: (() => void)[] = [];
  Object.assign(window, { setInterval: (tick: () => void) => ticks.push(tick) });
  try {
    await reports({ jobs: [job("docs")] });
    await until(() => label() === "Running: docs" && ticks.length > 0);
    motionRest.isResting = true;
    const [before] = texts(".agent-working-meta");
    const since = Date.now();
    await until(() => Date.now() > since + 1000);
    for (const tick of ticks) tick();
    redraw.now();
    assert.notEqual(texts(".agent-working-meta")[0], before);
  } finally {
    motionRest.isResting = false;
    Object.assign(window, { setInterval });
    await reports({});
  }
});

test("a job that outlasts its turn has a line whose clock moves, and no timer is left when it ends", async () => {
  const usage = { input: 5000, cacheRead: 4800, output: 10, cacheWrite: 0, costUsd: 0 };
  await openWith([user("Build it"), said("Shall I go on?"), closing({ usage })]);
  await reports({ jobs: [job("build", { progress: raw }), job("docs")] });
  await until(() => label() === "2 jobs running: build, docs");
  assert.deepEqual(texts(".agent-job-progress-text"), ["build: Last output: Linking"]);
  const [before] = texts(".agent-working-meta");
  await until(() => texts(".agent-working-meta")[0] !== before);
  await picture("job-line");
  await assertAccessible("the job line");

  await reports({ jobs: [job("docs")] });
  await until(() => label() === "Running: docs");
  assert.match(all("#agentJobLine")[0]!.dataset.tip!, /Tokens: 250 in \/ 15 out$/);
  await reports({});
  await until(() => label() === "" && !secondly.has(tick));
});

test("the working line names the command that runs, whom the agent waits for, and that it writes", async () => {
  const chatId = await openWith(exchange("Hello", "Hi."));
  const turn = await ask(chatId, "Test it");
  const command = tool("Bash", "npm test · Runs the tests");
  turn.save(command);
  bridge.tell(chatId, { kind: "tool-runs", messageId: command.id, running: true });
  await until(() => label() === "Running npm test…");

  const request = approval();
  turn.save(request);
  await until(() => label() === "Waiting for you…");
  await picture("working-line-waits");
  bridge.tell(chatId, {
    kind: "message-update",
    message: { ...request, approval: { ...request.approval, state: "allow" } },
  });
  await until(() => label() === "Running npm test…");

  bridge.tell(chatId, { kind: "tool-runs", messageId: command.id, running: false });
  await until(() => label() === "Thinking…");
  bridge.tell(chatId, { kind: "delta", channel: "text", text: "All tests" });
  await until(() => label() === "Writing…");
  turn.end();
});
