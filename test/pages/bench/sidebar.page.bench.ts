import { redraw } from "../../../src/pages/dashboard/agents/model/redraw.ts";
import { state } from "../../../src/pages/dashboard/agents/model/state.ts";
import { turnBegan } from "../../../src/pages/dashboard/agents/model/work/chat-work.ts";
import { foldProject } from "../../../src/pages/dashboard/agents/sidebar/projects/project-state.ts";
import { treeChatsByPlace } from "../../../src/pages/dashboard/agents/sidebar/projects/tree-chats.ts";
import { tree } from "../../../src/pages/dashboard/agents/sidebar/projects/tree-layout.ts";
import {
  chat,
  find,
  projectButton,
  restingLines,
  row,
} from "../../../src/pages/dashboard/agents/sidebar/sidebar.fixture.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { project } from "../agents/records.ts";
import { openAgentsView } from "../agents/view.ts";
import { frame, record, test } from "../harness.ts";

const LIMIT_MS = 100;
const ROUNDS = 20;

function manyProjects() {
  const projects = Array.from({ length: 50 }, (_, index) =>
    project(`project-${index}`, { workspaces: [row(`first-${index}`), row(`second-${index}`)] }),
  );
  const chats = Array.from({ length: 2000 }, (_, index) => {
    const { path, workspaces } = projects[index % 50]!;
    const name = `Move the checkout to the new payment provider, step ${index}`;
    return chat(name, index, { repoPath: path, worktreeId: workspaces![index % 3]?.id ?? "" });
  });
  return { projects, chats };
}

test("the sidebar with 50 projects and 2,000 chats", async () => {
  const { projects, chats } = manyProjects();
  await openAgentsView({ projects, chats });
  state.expandedSpaces = new Set(projects.map(({ id }) => id));
  state.agentListView = "all";

  await measure("both lists drawn from nothing", () => {
    for (const holder of document.querySelectorAll(".agent-nav-lines")) holder.replaceChildren();
    drawLists();
  });
  await measure("a chat begins to work", (round) => {
    turnBegan(chats[round * 50]!.id, Date.now());
    drawLists();
  });
  const list = find("#agentNavList");
  await measure("scrolled by three rows", () => {
    list.scrollBy(0, 96);
    list.dispatchEvent(new Event("scroll"));
  });
});

test("the same as a tree", async () => {
  const { projects, chats } = manyProjects();
  await openAgentsView({ projects, chats, switches: { agentChatsInProjects: true } });
  state.expandedSpaces = new Set(projects.map(({ id }) => id));
  tree.showsAll = new Set(treeChatsByPlace().keys());
  await measure("a tree of all, drawn from nothing", () => {
    find("#agentSpacesList .agent-nav-lines").replaceChildren();
    drawLists();
  });

  tree.showsAll.clear();
  drawLists();
  const list = find("#agentSpacesList");
  list.scrollTop = 0;
  const { id } = projects[0]!;
  await measureFrames("the tree folds", (round) => round % 10 === 0 && foldProject(id, round % 20 !== 0));

  foldProject(id, false);
  await restingLines();
  const drag = { bubbles: true, cancelable: true, dataTransfer: new DataTransfer() };
  projectButton(id).dispatchEvent(new DragEvent("dragstart", drag));
  const lines = [...list.querySelectorAll(".agent-space-row, .agent-worktree-row")];
  await measureFrames("a project is dragged over the tree", (round) =>
    lines[round % lines.length]!.dispatchEvent(new DragEvent("dragover", drag)),
  );
});

/** Measures the frames a second while each frame has one step to draw. */
async function measureFrames(what: string, step: (round: number) => unknown): Promise<void> {
  const frames = 120;
  await frame();
  const start = performance.now();
  for (let round = 0; round < frames; round++) {
    step(round);
    await frame();
  }
  const rate = (frames * 1000) / (performance.now() - start);
  record({
    what: `50 projects and 2,000 chats: ${what}`,
    measured: `${rate.toFixed(1)} frames a second`,
    against: "60, of which 1 in 20 may be missed",
    holds: rate >= 57,
  });
}

function drawLists(): void {
  redraw.lists();
  redraw.now();
}

/** Measures the time from a change to the end of the layout that it costs. */
async function measure(what: string, change: (round: number) => void): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await frame();
    const start = performance.now();
    change(round);
    document.body.getBoundingClientRect();
    times.push(performance.now() - start);
  }
  const slow = percentile(times, 0.9);
  record({
    what: `50 projects and 2,000 chats: ${what}`,
    measured: ms(percentile(times, 0.5)),
    against: `9 in 10 within ${ms(slow)}, limit ${LIMIT_MS} ms`,
    holds: slow <= LIMIT_MS,
  });
}
