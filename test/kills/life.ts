/**
 * Runs in the place of the app's entry: one life of the app, whose user works on until somebody kills it. Each line that
 * it prints is a `Word` to `kill-again.ts`.
 */
import { readFileSync, writeSync } from "node:fs";
import { join } from "node:path";
import { listJobs } from "../../src/main/jobs/records/job-folder.ts";
import {
  allowAccount,
  CONVERSATION,
  makeProject,
  newChat,
  openChatId,
  pickItem,
  visit,
} from "../journeys/visitor.ts";
import { savePicture } from "../page-runner.ts";
import { seededRandom } from "../random.ts";
import { until } from "../until.ts";
import { HEARD } from "./kill-again.ts";
import { thisApp } from "./this-app.ts";

/** What the app holds, by name. */
export type Holdings = Record<string, string>;

export type Word =
  /** What the window holds after the start. */
  | { holds: Holdings }
  /** The user begins to give the thing this value. From now on it may have it. */
  | { tries: [name: string, value: string] }
  /** The window has shown this value as saved. */
  | { saved: [name: string, value: string] }
  | { failed: string };

const HERE = "here";
const ACCOUNT = "ada@mail.example";
/** How far one key press moves the sidebar's border. */
const STEP_PX = 16;
const APPROVAL = '[role=switch][aria-label="Approval levels"]';

/** Reads all that the window can be asked for, and the messages that still wait in the page store. */
const READ_ALL = `(async () => {
  const held = {};
  const rows = new Set();
  const hold = (name, value = "${HERE}") => { held[name] = String(value); };
  const waiting = Object.keys(localStorage).filter((key) => /unsent_messages|composer-draft/.test(key));
  for (const key of waiting)
    for (const [words] of localStorage[key].matchAll(/Tell me \\w+/g)) hold("sent " + words);
  const projects = JSON.parse(localStorage.getItem("tamsel_agent_spaces") ?? "[]").filter(({ path }) => path);
  for (const { path: repoPath } of projects) {
    hold("project " + repoPath);
    const { rules = [] } = (await zpAgent.readMemory({ repoPath })).global ?? {};
    for (const rule of rules) hold("lesson " + rule);
    for (const { id: chatId } of (await zpAgent.chatList({ repoPath })).chats ?? []) {
      hold("chat " + chatId, repoPath);
      hold("notes " + chatId, (await zpAgent.chatNotes({ repoPath, chatId })).notes);
      for (const { kind, role, text } of (await zpAgent.chatOpen({ repoPath, chatId })).chat?.messages ?? []) {
        if (kind === "plan") hold("plan " + chatId);
        if (kind !== "text") continue;
        const words = (role === "user" ? "sent " : "said ") + text;
        if (/^sent Tell me|^said Job /.test(words) && rows.has(words)) hold("twice: " + words);
        rows.add(words);
        hold(words);
      }
    }
  }
  for (const { name } of (await zpScheduler.call({ op: "list" })).schedules ?? []) hold("schedule " + name);
  for (const { identity } of (await zpConnectors.request("state")).connections ?? [])
    hold("account " + identity.displayName);
  hold("approval levels", await zpDash.getAgentApprovalPicker());
  hold("sidebar width", localStorage.tamsel_agent_nav_width ?? "");
  const read = async (path = "") => {
    for (;;) {
      const answer = await zpBackend.request("GET", "/api/meetings" + path).catch(() => null);
      if (answer?.status === 200) return answer.data;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  const typed = (kind, id) => JSON.parse(localStorage["tamsel_meeting_" + kind + "_unsaved"] ?? "{}")[id];
  for (const { id } of (await read()).meetings) {
    const { meeting, transcript = [] } = await read("/" + id);
    hold("meeting " + id);
    hold("title of meeting " + id, typed("titles", id) ?? meeting.title ?? "");
    hold("notes of meeting " + id, typed("notes", id) ?? meeting.user_notes ?? "");
    for (const { text } of transcript) hold("heard in meeting " + id, text);
  }
  return held;
})()`;

/** What the main process has on the disk of the page's store. */
function savedByPage(key: string): unknown {
  const copy = JSON.parse(readFileSync(join(process.env.ZP_USER_DATA_DIR!, "page-store.json"), "utf8"));
  return copy.keys[key]?.text;
}

const say = (word: Word) => writeSync(1, `${JSON.stringify(word)}\n`);
try {
  await live(Number(process.env.TAMSEL_LIFE));
} catch (error) {
  const page = await thisApp.dashboard();
  await savePicture(page, `kills-${process.env.TAMSEL_LIFE}`);
  say({ failed: `${(error as Error).stack} ${(error as Error).cause ?? ""}` });
}

async function live(number: number): Promise<void> {
  const { pick } = seededRandom(number);
  let things = 0;
  const unique = () => `N${number}x${++things}`;
  const visitor = await visit(await thisApp.dashboard());
  const { page } = visitor;
  /** An empty project has a button in the place of the message box. */
  async function goToAgents(): Promise<void> {
    await visitor.use(".rail [data-view=agents]");
    await visitor.sees("#agentComposer:not([hidden]), .agent-cta");
  }
  await goToAgents();
  const holds = (await page.run(READ_ALL)) as Holdings;
  for (const name of Object.keys(holds).filter((name) => name.startsWith("chat ")))
    for (const { key } of listJobs(join(process.env.ZP_USER_DATA_DIR!, "jobs", name.slice(5))))
      holds[`job ${key}`] = HERE;
  let hasMeeting = Object.keys(holds).some((name) => name.startsWith("meeting "));
  say({ holds });

  async function saving(name: string, value: string, save: () => Promise<unknown>): Promise<void> {
    say({ tries: [name, value] });
    await save();
    say({ saved: [name, value] });
  }

  /**
   * Like `saving`, for a text that the app keeps from its first letter on, and that may therefore come back
   * half typed.
   */
  function typing(name: string, value: string, save: () => Promise<unknown>): Promise<void> {
    for (let length = 1; length < value.length; length++) say({ tries: [name, value.slice(0, length)] });
    return saving(name, value, save);
  }

  const deeds = {
    project() {
      const name = unique();
      return saving(`project ${join(process.env.HOME!, "code", name)}`, HERE, () =>
        makeProject(thisApp, visitor, name),
      );
    },
    async talk() {
      const words = `Tell me ${unique()}`;
      await saving(`sent ${words}`, HERE, async () => {
        await visitor.fill(words);
        await visitor.reads(".agent-question", words);
      });
      await saving(`said You said: ${words}`, HERE, () => visitor.sees(".agent-turn-footer"));
    },
    async work() {
      const chatId = await openChatId(visitor);
      await visitor.fill("Plan it and begin");
      await saving(`plan ${chatId}`, HERE, async () => {
        await visitor.reads(CONVERSATION, "Started job-");
        const [, key] = /Started (job-\d+)/.exec(String(await visitor.texts(CONVERSATION)))!;
        say({ saved: [`job ${key}`, HERE] });
        // The plan counts as saved only at the end of the turn. Its steps may follow the agent's words by two
        // seconds.
        await visitor.sees(".agent-turn:has(.agent-plan) > .agent-turn-footer");
      });
    },
    async notes() {
      const chatId = await openChatId(visitor);
      await visitor.use("#agentNotesBtn");
      await visitor.sees("#agentNotesPop textarea:focus");
      const words = unique();
      await saving(`notes ${chatId}`, words, async () => {
        await visitor.type(words);
        await visitor.readsAll("#agentNotesStatus", ["Saved"]);
      });
    },
    async lesson() {
      await visitor.use("#agentMemoryBtn");
      await visitor.use(".agent-memory-field[data-key=rules]");
      const rule = unique();
      await saving(`lesson ${rule}`, HERE, async () => {
        await visitor.type(`${rule}\n`);
        await visitor.use("#agentMemorySave");
        // The note that a rule is saved may still be that of the rule before, so this reads the field.
        await visitor.reads(".agent-memory-field", rule);
      });
      await visitor.use("#agentMemoryClose");
    },
    async schedule() {
      await visitor.use(".rail [data-view=scheduler]");
      await visitor.use("#schedulerNew:not([hidden]), #schedulerBody [data-action=new]");
      await visitor.sees(".schedule-sheet textarea:focus");
      const name = unique();
      // The sheet may still have what was being typed when the app was killed.
      await visitor.press("Control+a");
      await visitor.type(name);
      await visitor.use("[data-analytics-id=scheduler_project_menu]");
      await pickItem(visitor, "DefaultFor chats outside a project");
      await visitor.sees("[data-analytics-id=scheduler_project_menu][aria-expanded=false]");
      await saving(`schedule ${name}`, HERE, async () => {
        await visitor.use("[data-analytics-id=scheduler_sheet_create]:enabled");
        await visitor.reads(".scheduler-name", name);
      });
    },
    async setting() {
      await thisApp.app.router.openDashboard("settings");
      await visitor.use('[aria-controls="settings-agents"]');
      await visitor.sees(APPROVAL);
      const isOn = await page.run(`document.querySelector('${APPROVAL}').ariaChecked === "true"`);
      await saving("approval levels", String(!isOn), async () => {
        await visitor.use(APPROVAL);
        await visitor.sees(`${APPROVAL}[aria-checked="${!isOn}"]`);
      });
    },
    async width() {
      const handle = "#agentNavResizer";
      const widthNow = `Number(document.querySelector("${handle}").ariaValueNow)`;
      const before = Number(await page.run(`document.querySelector("${handle}").focus(); ${widthNow}`));
      const width = before + (before < 280 ? STEP_PX : -STEP_PX);
      await saving("sidebar width", String(width), async () => {
        await visitor.press(width > before ? "ArrowRight" : "ArrowLeft");
        // The window shows the width at once, and nothing in it tells that it is saved.
        await until(() => savedByPage("tamsel_agent_nav_width") === String(width), "the saved width");
      });
    },
    async meeting() {
      await visitor.use(".rail [data-view=meetings]");
      await visitor.use(hasMeeting ? ".meetings-record" : ".meetings-first > .t-btn");
      hasMeeting = true;
      await visitor.sees(".meeting-dock:not([hidden])");
      // Until the backend has begun to record, the dock may still be that of the meeting before.
      const id = await until(
        () =>
          page.run(
            `zpBackend.request("GET", "/api/meetings/state").then(({ data }) => data.recording?.meeting_id)`,
          ),
        "the recording",
      );
      say({ saved: [`meeting ${id}`, HERE] });
      const [title, notes] = [unique(), unique()];
      await saving(`heard in meeting ${id}`, HEARD, async () => {
        await visitor.use("[data-value=transcript]");
        // A line that is still being spoken is shown too, and isn't kept yet.
        await visitor.reads(".meeting-turns:not(.meeting-live)", HEARD);
      });
      await typing(`title of meeting ${id}`, title, async () => {
        await page.run(`document.querySelector(".meeting-title").focus()`);
        await visitor.type(`${title}\n`);
        await visitor.reads(".meetings-row", title);
      });
      await visitor.use("[data-value=notes]");
      await visitor.choose("Edit notes");
      await typing(`notes of meeting ${id}`, notes, async () => {
        await visitor.type(notes);
        await visitor.reads(".meeting-notes-state", "Saved.");
      });
      await visitor.use(".meeting-dock .t-btn");
      await visitor.reads(".meeting-dock", "1×");
    },
    async account() {
      if (holds[`account ${ACCOUNT}`]) return;
      holds[`account ${ACCOUNT}`] = HERE;
      await visitor.use(".rail [data-view=connectors]");
      await visitor.use('[aria-label="Connect Mail (stand-in)"]');
      await visitor.reads(".connectors-waiting", "Sign in to Mail");
      await saving(`account ${ACCOUNT}`, HERE, async () => {
        const opened = await until(() => readFileSync(process.env.TAMSEL_OPENED!, "utf8"), "the browser");
        thisApp.app.desktop.records.opened.push(opened);
        await allowAccount(thisApp);
        await visitor.reads("#view-connectors section:first-of-type .settings-row", ACCOUNT);
      });
    },
  };

  if (!Object.keys(holds).some((name) => name.startsWith("project "))) await deeds.project();
  for (;;) {
    await goToAgents();
    const chatId = await newChat(visitor);
    say({ saved: [`chat ${chatId}`, HERE] });
    await deeds[pick(Object.keys(deeds) as (keyof typeof deeds)[])]();
  }
}
