import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { BackendEvent, MeetingSighting } from "../../common/contract/records/backend.ts";
import type { CalendarMeeting } from "../../common/contract/records/meetings.ts";
import { createScreen } from "../../platform/chromium/computer.ts";
import type { Page, Sender } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { hostIn } from "../base/host.fixture.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import { turnFailure } from "../engine/index.ts";
import type { NoticeOptions } from "../notifications/cards/notice-cards.ts";
import { pickCurrentEvent } from "./calendar-link.ts";
import { createMeetings, type MeetingsNeeds } from "./index.ts";

type PassResult = Awaited<ReturnType<MeetingsNeeds["turns"]["cheapPass"]>>;

const MINUTE = 60_000;
const ANSWERED = { ok: true, outcome: "answered" } as const;
const display = (id: number, x: number) => {
  const bounds = { x, y: 0, width: 1000, height: 800 };
  return { id, bounds, workArea: bounds, scaleFactor: 1 };
};

/** The domain with two displays, a backend that notes its requests, and a calendar and agents as the test sets them. */
function openMeetings(t: TestContext, canShowPanels = true) {
  const clock = turnedClock();
  const events = new Signal<[BackendEvent]>();
  const registry = createPageRegistry();
  const world = {
    recording: null as string | null,
    agentMeetings: true,
    calendar: [] as CalendarMeeting[],
    signedIn: [] as string[],
    run: { ...ANSWERED, texts: ["Weekly ", "sync\n"] } as PassResult,
  };
  const asked: [route: string, body: unknown][] = [];
  const cards: NoticeOptions[] = [];
  const said: unknown[] = [];
  const passes: Parameters<MeetingsNeeds["turns"]["cheapPass"]>[0][] = [];
  const notices: { title: string; body: string }[] = [];
  const opened: string[] = [];
  const window = { shownAt: null as object | null, said: null as unknown };
  const page = { kind: "meeting-pill", isAppPage: true } as Page;
  page.send = (_channel, state) => {
    window.said = state;
  };
  const gone = () => {
    window.shownAt = null;
  };
  let statusCalls = 0;

  const host = hostIn(scratchFolder(t), {
    clock,
    features: () => ({
      meetings: true,
      dictation: true,
      dictationOffered: true,
      dictationUnavailableReason: "",
    }),
    smallWindow: () => ({
      current: () => ({ page, window: null as never }),
      ensure: () => ({ page, window: null as never }),
      show: (bounds = {}) => {
        window.shownAt = bounds;
      },
      isShown: () => window.shownAt !== null,
      hide: gone,
      release: gone,
    }),
    desktop: {
      screen: createScreen(
        () => [display(1, 0), display(2, 1000)],
        () => () => {},
        async () => ({ x: 5, y: 5 }),
      ),
      windows: { canShowPanels: async () => canShowPanels },
      notifications: { show: (notice) => void notices.push(notice) },
      shell: { openExternal: async (url) => void opened.push(url) },
      power: { on: () => () => {} },
    },
  });
  host.settings.isOn = () => world.agentMeetings;
  const meetings = createMeetings(host, {
    backend: {
      activity: () => ({
        dictationState: "idle",
        meetingRecordingId: world.recording,
        modelDownloadInProgress: false,
      }),
      backendRequest: async (method, path, body) => {
        asked.push([`${method} ${path}`, body]);
        return { status: 200, data: {} };
      },
      onEvent: events.listen,
    },
    notifications: {
      showCard(card) {
        cards.push(card);
        return { close() {} };
      },
    },
    voice: {
      sayNow(due) {
        said.push(due);
        return true;
      },
    },
    upcomingMeetings: async () => ({ meetings: world.calendar }),
    clis: {
      logins: {
        installed: async () => ["claude", "codex"],
        list: (cli: string) => [{ id: "default" }, { id: `${cli}-work` }],
        envFor: (_cli: string, id: string) => ({ LOGIN: id }),
        statusOf: async (_cli: string, { LOGIN = "" }) => {
          statusCalls++;
          return { loggedIn: world.signedIn.includes(LOGIN) };
        },
      },
      models: {
        listChoices: () => [
          { id: "claude:opus", cli: "claude" },
          { id: "codex:sol", cli: "codex" },
        ],
      },
    } as unknown as MeetingsNeeds["clis"],
    turns: {
      async cheapPass(pass) {
        passes.push(pass);
        return world.run;
      },
    },
  });
  meetings.operations!(registry);
  const sender: Sender = { page, kind: page.kind, isTopFrame: true, url: "" };

  return {
    meetings,
    clock,
    world,
    asked,
    cards,
    said,
    passes,
    notices,
    opened,
    window,
    statusCalls: () => statusCalls,
    press: (name: string) => registry.receiver.request(sender, `zpMeetingPill.${name}`, []),
    async hear(event: BackendEvent) {
      events.emit(event);
      await clock.turn(0);
    },
  };
}

const call = (changes: Partial<MeetingSighting> = {}): BackendEvent => ({
  type: "meeting_detected",
  id: "c1",
  app: "",
  label: "Weekly",
  ...changes,
});

test("a call is offered once on its own display, and again a minute after it was declined", async (t) => {
  const { hear, press, window, clock, world } = openMeetings(t);
  await hear(call({ bounds: [1200, 50.4, 300, 200] }));
  assert.deepEqual(window.shownAt, { x: 2000 - 376, y: 2, width: 372, height: 98 });
  assert.equal((window.said as { subtitle: string }).subtitle, "Weekly");
  await press("dismiss");
  await hear(call());
  assert.equal(window.shownAt, null);

  await clock.turn(MINUTE);
  // Only the holder of the microphone was seen, so the pointer tells the display.
  await hear(call({ bounds: [0, 0, 0, 10] }));
  assert.equal((window.shownAt as unknown as { x: number }).x, 1000 - 376);
  await press("expire");
  await hear(call());
  assert.notEqual(window.shownAt, null, "one that only ran out may come back at once");
  await clock.turn(MINUTE);
  assert.equal(window.shownAt, null, "the page never told that its time was up");

  world.recording = "m1";
  await hear(call({ id: "c2" }));
  assert.equal(window.shownAt, null);
});

test("the card leaves as soon as its call is recorded, and the call's guests are handed to the backend", async (t) => {
  const { hear, window, world, asked, clock } = openMeetings(t);
  const start = new Date(clock.now() + 10 * MINUTE).toISOString();
  const guests = [
    { name: " Dana ", email: "d@example.com" },
    { name: "", email: " " },
  ];
  world.calendar = [
    { id: "e1", iCalUID: "", title: " ", start, end: null, meetUrl: "", accountEmail: "", attendees: guests },
  ];
  await hear(call());
  await hear({ type: "meeting_started", meeting_id: "m/1", call_id: "c1" });
  assert.equal(window.shownAt, null);
  assert.deepEqual(asked, [
    [
      "POST /api/meetings/m%2F1/calendar",
      {
        title: null,
        start,
        end: null,
        ical_uid: "e1",
        attendees: [{ name: "Dana", email: "d@example.com" }],
      },
    ],
  ]);
  await hear(call());
  assert.equal(window.shownAt, null, "it was dealt with just now");
});

test("without panels a notification tells of the call, and a click on it opens no microphone", async (t) => {
  const { hear, notices, window, asked } = openMeetings(t, false);
  await hear(call({ app: "Zoom" }));
  assert.deepEqual(notices, [
    { title: "Meeting detected", body: "Zoom. Open Meetings to take notes.", silent: true },
  ]);
  assert.deepEqual([window.shownAt, asked], [null, []]);
});

test("a recording belongs to the event that starts nearest, within its margins", () => {
  const now = Date.UTC(2026, 0, 5, 9);
  const event = (id: string, from: number, to?: number) =>
    ({
      id,
      start: new Date(now + from * MINUTE).toISOString(),
      end: to === undefined ? null : new Date(now + to * MINUTE).toISOString(),
    }) as CalendarMeeting;
  const cases: [events: CalendarMeeting[], wanted: string | undefined][] = [
    [[event("soon", 15)], "soon"],
    [[event("later", 16)], undefined],
    [[event("over", -60, -5)], "over"],
    [[event("long over", -60, -6)], undefined],
    [[event("an hour long", -65)], "an hour long"],
    [[event("running", -10, 30), event("next", 5, 30)], "next"],
    [[{ ...event("odd", 0), start: "soon" }], undefined],
  ];
  for (const [events, wanted] of cases) assert.equal(pickCurrentEvent(events, now)?.id, wanted);
});

test("each meeting is reminded of once, and only a link to the one known host can be joined", async (t) => {
  const { meetings, world, cards, said, clock, opened } = openMeetings(t);
  const meeting = (id: string, inMinutes: number, meetUrl = ""): CalendarMeeting => ({
    id,
    iCalUID: id,
    title: id,
    start: new Date(clock.now() + inMinutes * MINUTE).toISOString(),
    end: null,
    meetUrl,
    accountEmail: "ada@example.com",
    attendees: [],
  });
  world.calendar = [
    meeting("in seven", 7, "https://meet.google.com/abc"),
    meeting("long begun", -6),
    meeting("begun", -4, "https://meet.google.com.evil.example/abc"),
  ];
  const shown = () => cards.map(({ title, action, body }) => [title, action, /^Starte?[sd]/.test(body)]);
  (meetings.startSteps!.afterWindow!.reminders as () => void)();
  await clock.turn(MINUTE);
  assert.deepEqual(shown(), [["begun", "Done", true]]);
  assert.deepEqual(said, [{ meeting: true, text: "begun", when: cards[0]!.body!.split(" · ")[0] }]);
  await clock.turn(15 * MINUTE);
  assert.deepEqual(shown().slice(1), [["in seven", "Join", true]]);
  for (const card of cards) card.onClick!();
  assert.deepEqual(opened, ["https://meet.google.com/abc"]);
});

test("the agent that is signed in writes what the backend asks for, and half an answer is none", async (t) => {
  const { hear, world, asked, passes, clock, statusCalls } = openMeetings(t);
  const run = async (fields: object = {}) => {
    await hear({ type: "agent_run_request", request_id: "r", prompt: "p", ...fields });
    const { text, error } = asked.pop()![1] as { text: string; error: string };
    return text || `failed: ${error}`;
  };
  assert.match(await run(), /^failed: Sign in to an agent under Settings, Agents/);
  world.signedIn = ["codex-work"];
  assert.equal(await run({ kind: "title" }), "Weekly sync");
  const [{ on, timeoutMs }] = passes as [(typeof passes)[0]];
  assert.deepEqual(
    [{ ...on, cwd: "" }, timeoutMs],
    [{ choiceId: "codex:sol", loginId: "codex-work", cwd: "" }, MINUTE],
  );

  world.run = { ...turnFailure("The turn took too long and was stopped."), texts: ["Half a summ"] };
  assert.equal(await run(), "failed: The turn took too long and was stopped.");
  assert.equal(passes[1]!.timeoutMs, 3 * MINUTE);
  world.run = { ...ANSWERED, texts: [" \n"] };
  assert.equal(await run(), "failed: The agent returned nothing.");

  const before = statusCalls();
  await run();
  assert.equal(statusCalls(), before, "a burst of requests asks the logins once");
  await clock.turn(MINUTE);
  await run();
  assert.ok(statusCalls() > before);
  await hear({ type: "agent_run_request", request_id: "" });
  assert.deepEqual(asked, []);
});

test("agents are given the meetings only while the user lets them", (t) => {
  const { meetings, world } = openMeetings(t);
  const [command] = meetings.commands;
  const given = () => command!.variables!({} as never)!.TAMSEL_MEETINGS_DB;
  assert.match(given()!, /accounts.signed-out.meetings-data.meetings\.db$/);
  world.agentMeetings = false;
  assert.deepEqual([given(), command!.isOffered!()], ["", false]);
});
