import { running } from "../../src/pages/agents/model/live/running.ts";
import { redraw } from "../../src/pages/agents/model/redraw.ts";
import { state } from "../../src/pages/agents/model/state.ts";
import { chat, find, row } from "../../src/pages/agents/sidebar/sidebar.fixture.ts";
import { project } from "../pages/agents/records.ts";
import { openAgentsView } from "../pages/agents/view.ts";
import { frame, record, test } from "../pages/harness.ts";
import { ms, percentile } from "./figures.ts";

const LIMIT_MS = 100;
const ROUNDS = 20;

test("the sidebar with 50 projects and 2,000 chats", async () => {
  const projects = Array.from({ length: 50 }, (_, index) =>
    project(`project-${index}`, { workspaces: [row(`first-${index}`), row(`second-${index}`)] }),
  );
  const chats = Array.from({ length: 2000 }, (_, index) => {
    const { path, workspaces } = projects[index % 50]!;
    const name = `Move the checkout to the new payment provider, step ${index}`;
    return chat(name, index, { repoPath: path, worktreeId: workspaces![index % 3]?.id ?? "" });
  });
  await openAgentsView({ projects, chats });
  state.expandedSpaces = new Set(projects.map(({ id }) => id));
  state.agentListView = "all";

  await measure("both lists drawn from nothing", () => {
    for (const holder of document.querySelectorAll(".agent-nav-lines")) holder.replaceChildren();
    drawLists();
  });
  await measure("a chat begins to work", (round) => {
    running.activityByChat.set(chats[round * 50]!.id, Date.now());
    drawLists();
  });
  const list = find("#agentNavList");
  await measure("scrolled by three rows", () => {
    list.scrollBy(0, 96);
    list.dispatchEvent(new Event("scroll"));
  });
});

function drawLists(): void {
  redraw.lists();
  redraw.now();
}

/** From the change to the end of the layout that it costs. */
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
