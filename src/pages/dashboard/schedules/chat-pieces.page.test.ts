import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { chatRecord, closing, project, said, user } from "../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, setTheme } from "../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { Repeat } from "../../../common/contract/records/chat-work.ts";
import type { Schedule } from "../../../common/contract/schedules.ts";
import { control, seen, texts } from "../settings/settings.fixture.ts";
import { HOUR, keepSchedules, run, schedule } from "./schedules.fixture.ts";
import { refreshSchedules } from "./schedules.ts";

const shop = project("shop");

async function openChatWith(schedules: Schedule[]) {
  const kept = { now: keepSchedules([]) };
  await openAgentsView({
    projects: [shop],
    chats: [
      chatRecord({
        id: "a",
        messages: [
          user("Check the logs every morning"),
          said("It is ready. Turn it on below."),
          ...schedules.map(({ id }) => ({
            ...said("Scheduled with Tamsel."),
            kind: "schedule" as const,
            scheduleId: id,
          })),
          closing(),
          user("Check the logs.", { origin: "schedule", scheduleId: "Logs", scheduleName: "Logs" }),
          said("No new errors."),
          closing(),
        ],
      }),
    ],
    open: "a",
    prepare: () => {
      kept.now = keepSchedules(schedules);
    },
  });
  await until(() => seen(".schedule-card > *").length > 0);
  return kept.now;
}

const proposal = () =>
  schedule("Logs", {
    awaitingOk: true,
    enabled: false,
    prompt: "Check the prod\u3000logs for new errors.",
    createdBy: "agent:a",
  });

test("a proposal is read and turned on in its chat, and a run says which schedule sent it", async () => {
  const kept = await openChatWith([proposal(), schedule("Standup", { awaitingOk: true, enabled: false })]);
  assert.match(
    texts(".schedule-card")[0]!,
    /Off until you turn it on\. Read what it will do first\.Check the prod\u3000logs/,
  );
  assert.match(texts(".agent-run-line")[0]!, /^Scheduled run of Logs · Today, /);
  await assertAccessible("the cards of two schedules");
  await picture("schedule-card");
  seen(".schedule-card")[0]!.scrollIntoView();
  await until(() => !control("Turn on").disabled);
  await person.click(control("Turn on"));
  await until(() => /Next run: /.test(texts(".schedule-card")[0]!));
  assert.deepEqual(
    kept.schedules.map(({ enabled }) => enabled),
    [true, false],
  );
  setTheme("light");
  await picture("schedule-card-light");
  setTheme("tamsel");
});

test("the run of a chat that stays on screen over midnight is no longer today's", async () => {
  const { setInterval } = window;
  const { now } = Date;
  const ticks: (() => void)[] = [];
  window.setInterval = ((run: () => void, ms: number) =>
    ms === 60_000 ? ticks.push(run) : setInterval(run, ms)) as typeof window.setInterval;
  try {
    await openChatWith([schedule("Logs")]);
    assert.match(texts(".agent-run-line")[0]!, / · Today, /);
    // One day of the year has 25 hours.
    const tomorrow = now() + 25 * HOUR;
    Date.now = () => tomorrow;
    for (const tick of ticks) tick();
    assert.ok(!texts(".agent-run-line")[0]!.includes("Today"));
  } finally {
    Object.assign(window, { setInterval });
    Date.now = now;
  }
});

test("a removal can be undone, and one that is refused keeps the card", async () => {
  const kept = await openChatWith([
    schedule("Logs", { when: { frequency: "once", at: 1, timezone: "UTC" }, nextAt: Date.now() + HOUR / 2 }),
  ]);
  assert.match(texts(".schedule-card")[0]!, /\(in 30 min\)/);
  kept.refusal = "Schedules could not be read or saved.";
  await person.click(control("Remove"));
  await until(() => texts(".schedule-card [role=alert]")[0] === kept.refusal);
  kept.refusal = "";
  await person.click(control("Remove"));
  await until(() => texts(".schedule-card")[0]?.startsWith("Schedule removed. Nothing will run."));
  assert.equal(kept.schedules[0]!.enabled, false);
  await person.click(control("Undo"));
  await until(() => kept.schedules[0]?.enabled);

  await person.click(control("Remove"));
  await until(() => texts(".schedule-card")[0]?.startsWith("Schedule removed."));
  kept.schedules = [];
  await refreshSchedules();
  await until(() => texts(".schedule-card")[0] === "This schedule was deleted.");
});

test("a card says why the schedules can't be read", async () => {
  await openChatWith([
    schedule("Logs", {
      enabled: false,
      nextAt: null,
      when: { frequency: "once", at: 1, timezone: "UTC" },
      runs: [run("failed")],
    }),
  ]);
  assert.match(texts(".schedule-card")[0]!, /Ran today at .*: failed\./);
  bridge.answer("call", () => ({
    ok: false,
    error: "Saved schedules could not be read. No schedules will run.",
  }));
  await openAgentsView({
    projects: [shop],
    chats: [
      chatRecord({ id: "b", messages: [user("x"), { ...said(""), kind: "schedule", scheduleId: "Logs" }] }),
    ],
    open: "b",
    prepare: () =>
      bridge.answer("call", () => ({
        ok: false,
        error: "Saved schedules could not be read. No schedules will run.",
      })),
  });
  await until(() => texts(".schedule-card")[0]?.startsWith("Saved schedules could not be read."));
});

test("a message is repeated from its own row, and the chat shows that it is", async () => {
  let repeats: Repeat[] = [];
  const message = user("Summarise the day");
  const account = { id: "mail", label: "Ada", status: "connected" };
  await openAgentsView({
    projects: [shop],
    chats: [chatRecord({ id: "a", messages: [message, said("Done.")] })],
    open: "a",
    prepare: () =>
      bridge.answer("chatRepeat", (asked) => {
        const facts = {
          id: "r",
          enabled: true,
          nextAt: Date.now() + HOUR,
          lastRun: null,
          createdAt: 1,
          updatedAt: 1,
        };
        if (asked.action === "save") repeats = [{ ...asked, ...facts, connectorConnectionIds: ["mail"] }];
        if (asked.action === "pause") repeats = repeats.map((repeat) => ({ ...repeat, enabled: false }));
        if (asked.action === "remove") repeats = [];
        return { ok: true, repeats, accounts: [account] };
      }),
  });
  assert.equal(seen(".agent-repeats").length, 0);
  await person.move(seen(".agent-msg-user")[0]!);
  await person.click(control("Repeat this message on a schedule"));
  await until(() => !control("Save repeat").disabled);
  assert.ok(texts(".schedule-sheet")[0]!.includes("Accounts: Ada"));
  const [missed] = seen(".schedule-sheet select").slice(-1) as HTMLSelectElement[];
  missed!.value = "";
  await person.click(control("Save repeat"));
  assert.deepEqual(
    bridge.calls("chatRepeat").filter(([{ action }]) => action === "save"),
    [],
  );
  missed!.value = "skip";
  await assertAccessible("the Repeat dialog");
  await picture("repeat-dialog");
  await person.click(control("Save repeat"));
  await until(() => /^Repeat at 08:00 - Next: /.test(texts(".agent-repeats")[0] ?? ""));
  await picture("repeat-bar");

  await person.click(control("Manage"));
  await until(() => seen(".repeat-manage button").length === 3);
  await person.click(control("Pause"));
  await until(() => seen(".repeat-manage button")[0]!.textContent === "Resume");
  await person.press("Escape");
  await until(() => /^Repeat at 08:00 - Paused/.test(texts(".agent-repeats")[0]!));

  // A failed run in the background has paused the repeat. A notice leads here, and the reason is shown
  // nowhere else.
  const error = "Not sent: the chat moved to another agent or login. Send a message there first.";
  repeats = [{ ...repeats[0]!, enabled: false, lastRun: { status: "failed", at: 1, error } }];
  bridge.tell("a", { kind: "repeat-changed" });
  await until(() =>
    texts(".agent-repeats")[0]!.includes(`Repeat at 08:00 - Paused - needs attention. ${error}`),
  );
  await picture("repeat-bar-unsent");
  await person.resize(600, 700);
  await picture("repeat-bar-narrow");

  repeats = [{ ...repeats[0]!, enabled: true }];
  bridge.tell("a", { kind: "repeat-changed" });
  await until(() => /^Repeat at 08:00 - Next: /.test(texts(".agent-repeats")[0]!));
  assert.ok(!texts(".agent-repeats")[0]!.includes(error), "it goes on, so there is nothing left to do");
});
