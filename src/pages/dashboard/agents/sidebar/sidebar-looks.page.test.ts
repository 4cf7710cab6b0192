import { project, said } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, setTheme } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test } from "../../../../../test/pages/harness.ts";
import { patchChat } from "../model/chats/listed-chats.ts";
import { chat, chatButton, find, MINUTE, row } from "./sidebar.fixture.ts";

async function openBusyView(): Promise<void> {
  const answered = (minutes: number) => [said("Done.", { at: Date.now() - minutes * MINUTE })];
  await openAgentsView({
    projects: [
      project("Storefront", { workspaces: [row("checkout-rewrite"), row("docs", { isWorktree: false })] }),
      project("Mobile app"),
      project("Design tokens", { parentId: "space-Storefront" }),
      project("infrastructure-and-deployments-2026", { workspaces: [row("staging")] }),
    ],
    chats: [
      chat("Release checklist", 3000, { bookmarked: true, pinned: true }),
      chat("Cart totals", 0),
      chat("Search ranking", 4, { messages: answered(4) }),
      chat("Move the checkout to the new payment provider", 18, { messages: answered(18) }),
      chat("Flaky login test", 190),
      chat("Address form", 1, { worktreeId: "checkout-rewrite" }),
      chat("Tax rounding", 55, { worktreeId: "checkout-rewrite", messages: answered(55) }),
      chat("Push notices", 70, {
        repoPath: "/work/Mobile app",
        messages: [{ ...said("No."), kind: "error" }],
      }),
      chat("Spacing scale", 9, { repoPath: "/work/Design tokens", messages: answered(9) }),
    ],
    open: "Flaky login test",
  });
  bridge.begin("Cart totals");
  bridge.begin("Address form");
  patchChat("Search ranking", { question: "Rank by sales?" });
}

async function look(name: string): Promise<void> {
  await frame();
  await document.fonts.ready;
  await frame();
  await frame();
  const passing = document.getAnimations().filter((each) => each instanceof CSSTransition);
  await Promise.allSettled(passing.map((each) => each.finished));
  await picture(`sidebar-${name}`);
  const parts = find(".agent-nav-pane").querySelectorAll(
    ".agent-nav-name, .agent-nav-item, .agent-nav-list, .t-tabs, .t-tab",
  );
  const spilled = [...parts].filter((part) => part.scrollWidth > part.clientWidth);
  assert.deepEqual(
    spilled.map((part) => part.textContent),
    [],
    name,
  );
}

test("nothing spills out of the sidebar, in any theme, wide or narrow", async () => {
  await person.resize(1100, 760);
  await openAgentsView();
  await look("empty");
  await openBusyView();
  await person.move(chatButton("Move the checkout to the new payment provider"));
  await lookInEveryTheme("busy");
  await person.move({ x: 600, y: 10 });
  await person.resize(820, 560);
  await lookInEveryTheme("narrow");
});

async function lookInEveryTheme(name: string): Promise<void> {
  for (const theme of ["light", "ubuntu", "green", "tamsel"] as const) {
    setTheme(theme);
    await look(`${name}-${theme}`);
  }
}
