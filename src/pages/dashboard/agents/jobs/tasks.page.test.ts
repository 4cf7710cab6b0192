import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { BackgroundTask } from "../../../../common/contract/records/chat-work.ts";
import { SHOP } from "../conversation/conversation.fixture.ts";
import { refreshTasks, taskList } from "./task-list.ts";
import { durationLabel, tokensLabel } from "./task-words.ts";

const BLOG = project("blog");
const [mine, other] = ["Checkout totals", "Release notes"].map((agentName) =>
  chatRecord({ agentName, cwd: SHOP.path, messages: exchange("Hello", "Hi.") }),
);
const NOW = Date.now();
let tasks: BackgroundTask[] = [];

function task(id: string, more: Partial<BackgroundTask> = {}): BackgroundTask {
  return {
    id,
    key: id,
    kind: "background",
    label: "",
    command: `npm run ${id}`,
    cwd: SHOP.path,
    url: "",
    error: "",
    status: "running",
    running: true,
    ready: false,
    startedAt: NOW - 600_000,
    endedAt: 0,
    exitCode: null,
    repoPath: SHOP.path,
    projectName: "shop",
    chatId: mine!.id,
    chatTitle: "",
    ...more,
  };
}
const failed = {
  status: "failed",
  running: false,
  exitCode: 1,
  startedAt: NOW - 200_000,
  endedAt: NOW - 180_000,
} as const;
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const texts = (selector: string) => all(selector).map((node) => node.textContent);
const capsule = () => all("#agentCrumbTasks")[0]!;
const control = (name: string) => all(`.agent-tasks [data-analytics-id=${name}]`);

async function open(listed: BackgroundTask[]): Promise<void> {
  tasks = listed;
  const prepare = () => bridge.answer("backgroundTasks", () => ({ ok: true, tasks, agents: [] }));
  await openAgentsView({ projects: [SHOP, BLOG], chats: [mine!, other!], open: mine!.id, prepare });
  await until(() => taskList.loaded);
  await frame();
}

async function showList(): Promise<void> {
  await person.click(capsule());
  await until(() => all(".agent-tasks").length > 0 && capsule().ariaExpanded === "true");
}

test("with nothing running, nothing is polled until the list is opened", async () => {
  await open([]);
  assert.deepEqual([capsule().ariaLabel, taskList.timer], ["Tasks: none running", 0]);
  await showList();
  assert.deepEqual(texts(".agent-tasks .t-empty__title"), ["Nothing is running"]);
  await person.click(capsule());
  await until(() => capsule().ariaExpanded === "false" && taskList.timer === 0);
});

test("a failure colours the button until the list has shown it, also after a restart", async () => {
  await open([task("dev"), task("build", failed)]);
  assert.deepEqual(
    [capsule().dataset.tone, capsule().ariaLabel],
    ["failed", "1 failed · 1 running. Show tasks"],
  );
  await showList();
  await reloadAgentsView();
  await until(() => capsule().ariaLabel === "1 running. Show tasks");
  assert.equal(capsule().dataset.tone, "none");
});

test("the list groups this place's work by chat, and acts on it alone", async () => {
  await open([
    task("dev", { url: "http://127.0.0.1:5173/" }),
    task("watch"),
    task("build", { kind: "job", label: "Build app", command: "", cwd: "" }),
    task("lint", failed),
    task("docs", { ...failed, chatId: other!.id }),
    task("far", { chatId: "far", cwd: BLOG.path, repoPath: BLOG.path }),
  ]);
  bridge.answer("backgroundTaskLog", () => ({
    ok: true,
    text: Array.from({ length: 100 }, (_, n) => `line ${n}\n`).join(""),
  }));
  await showList();
  assert.deepEqual(
    texts(".agent-tasks-count, .agent-tasks-label-text, .agent-task-name, .agent-tasks-note"),
    [
      "3 running in 1 chat",
      "This chat",
      "npm run dev",
      "npm run watch",
      "Build app",
      "Ended",
      "npm run docs",
      "1 more task running in other projects and worktrees.",
    ],
  );
  await person.click(control("tasks_log_show")[0]!);
  await until(() => texts(".agent-task-log")[0]?.startsWith("line 60\n"));
  await refreshTasks();
  await frame();
  assert.equal(document.activeElement, control("tasks_log_hide")[0]);
  await picture("tasks");
  await assertAccessible("the Tasks list");

  bridge.answer("stopBackgroundTask", (id) =>
    id === "dev" ? { ok: true } : { ok: false, error: "The disk is full." },
  );
  await person.click(control("tasks_stop_all")[0]!);
  await until(() => toastText().includes("The disk is full."));
  await until(() => texts(".agent-task-stop").join() === "Stopping,Stop,Stop");
  bridge.answer("clearEndedBackgroundTasks", () => ({ ok: true, cleared: 2, agents: 0 }));
  await person.click(control("tasks_clear_ended")[0]!);
  assert.deepEqual(bridge.calls("clearEndedBackgroundTasks"), [[["lint", "docs"]]]);

  bridge.answer("backgroundTasks", () => ({ ok: false, error: "" }));
  await until(() => texts(".agent-tasks-error")[0] === "Tamsel could not read the background tasks.");
  assert.equal(all(".agent-task").length, 4);
});

test("a chat whose agent has no name yet is called as its tab is", async () => {
  const messages = exchange("Please build the checkout page", "On it.");
  const chat = chatRecord({ agentName: "Untitled", title: messages[0]!.text, cwd: SHOP.path, messages });
  // The main process reads the titles now and then, and may not know a new chat's.
  tasks = [task("build", { chatId: chat.id })];
  const prepare = () => bridge.answer("backgroundTasks", () => ({ ok: true, tasks, agents: [] }));
  await openAgentsView({ projects: [SHOP], chats: [chat], open: chat.id, prepare });
  await until(() => taskList.loaded);
  await showList();
  assert.deepEqual(texts(".agent-tasks-title"), ["build checkout page"]);
});

test("durations and token counts at their edges", () => {
  assert.deepEqual([59_499, 59_500, 3_600_000, 5_400_000].map(durationLabel), [
    "59 s",
    "1 min",
    "1 h",
    "1 h 30 min",
  ]);
  assert.deepEqual(
    [1, 1500, 99_999, 1e6].map((count) => tokensLabel(count, "new")),
    ["1 new token", "1.5k new tokens", "100k new tokens", "1M new tokens"],
  );
});
