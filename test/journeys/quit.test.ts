import assert from "node:assert/strict";
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { type Clock, systemClock } from "../../src/main/base/clock.ts";
import { KILL_GRACE_MS } from "../../src/main/base/programs/process-group.ts";
import { openApp } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { PATIENCE_MS } from "../patience.ts";
import { isRunning } from "../processes.ts";
import { until } from "../until.ts";
import { COMMAND, CONVERSATION, makeProject, newChat, savedRows, visitAgents } from "./visitor.ts";

/**
 * The app quits in the end, whatever still runs. On a busy computer that would happen before the agent has
 * ended. So every wait that is longer than an agent's own time to end is made longer still.
 */
const patientClock: Clock = {
  ...systemClock,
  after: (ms, run) => systemClock.after(ms > KILL_GRACE_MS ? Math.max(ms, PATIENCE_MS) : ms, run),
};

/** The app with an agent in the middle of its answer. */
async function answering(t: TestContext, hang: true | "deaf" = true) {
  const open = await openApp(t, { clock: patientClock });
  open.computer.stage.play({ claude: { turns: [[{ say: "Every word counts." }, { hang }]] } });
  const visitor = await visitAgents(open);
  const folder = await makeProject(open, visitor, "project");
  const chatId = await newChat(visitor);
  await visitor.fill("Say something");
  await visitor.reads(CONVERSATION, "counts.");
  return { ...open, visitor, chats: join(folder, ".tamsel", "chats"), rows: () => savedRows(folder, chatId) };
}

const WHOLE_TURN = ["Say something", "Every word counts.", "meta"];

test("a quit asks about a running agent, then saves the stopped turn to its last row before the backend goes", async (t) => {
  const { app, computer, ended, rows, visitor } = await answering(t);
  const backend = app.backend.child()!.pid!;

  await visitor.press(`${COMMAND}+Q`);
  await answerDialog(app.desktop, "1 agent is working on a reply.", "Cancel");
  assert.deepEqual([app.turns.running().agents, app.quit.isQuitting()], [1, false]);

  // The question also names what the backend is busy with.
  computer.backend.play({
    events: [
      { type: "meeting_started", meeting_id: "m1" },
      { type: "state", state: "recording" },
    ],
  });
  await until(() => app.backend.activity().dictationState === "recording");
  app.desktop.app.quit();
  const lines =
    "• A meeting is being recorded. The recording would be cut short.\n• 1 agent is working on a reply.\n• A dictation is in progress.";
  await answerDialog(app.desktop, lines, "Cancel");
  computer.backend.play({
    events: [
      { type: "meeting_stopped", meeting_id: "m1" },
      { type: "state", state: "idle" },
    ],
  });
  await until(() => app.backend.activity().dictationState === "idle");

  // A question that closes with its window must not keep the next one from being asked.
  app.desktop.app.quit();
  await until(() => app.desktop.records.dialogs.length === 1);
  app.mainWindow.window()!.close();
  await until(() => app.desktop.records.dialogs.length === 0);

  app.desktop.app.quit();
  await answerDialog(app.desktop, "Quit Tamsel?", "Quit anyway");
  assert.equal(await ended, 0);
  assert.deepEqual(rows(), WHOLE_TURN);
  assert.match(computer.log(), /chats are saved.*backend exit/s);
  assert.equal(isRunning(backend), false);
});

test("an agent that ignores the stop is killed, and its turn is saved all the same", async (t) => {
  const { app, computer, quit, rows } = await answering(t, "deaf");
  const programs = [...computer.stage.pids("claude"), app.backend.child()!.pid!];
  let lastSeen = {};
  app.desktop.app.onBeforeQuit(() => {
    lastSeen = { rows: rows(), running: programs.filter(isRunning) };
  });
  await quit();
  assert.deepEqual(lastSeen, { rows: WHOLE_TURN, running: [] });
});

test("a chat that can't be saved keeps the app open and the dashboard within reach, and the next quit saves it", async (t) => {
  const { app, chats, ended, dashboard, rows } = await answering(t);
  // With a file in the folder's place, not even an administrator can save a chat.
  renameSync(chats, `${chats}.away`);
  writeFileSync(chats, "");
  app.mainWindow.window()!.close();

  app.quit.quitWithoutAsking();
  const box = await until(() => app.desktop.records.dialogs[0], "the box");
  assert.equal(box.text, "Chats could not be saved");
  assert.match(
    box.detail,
    /could not be written.*\nKeep the app open and copy any unsaved replies before exiting\./,
  );
  await answerDialog(app.desktop, box.text, "OK");
  assert.equal(app.backend.child()?.isAlive(), true);
  assert.equal(await app.router.openDashboard("agents", { userAsked: true }), true);
  await dashboard();

  rmSync(chats);
  renameSync(`${chats}.away`, chats);
  // The agent is still at work, since a quit that is held up stops nothing.
  app.desktop.app.quit();
  await answerDialog(app.desktop, "Quit Tamsel?", "Quit anyway");
  assert.equal(await ended, 0);
  assert.deepEqual(
    rows().filter((row) => row !== "error"),
    WHOLE_TURN,
  );
});
