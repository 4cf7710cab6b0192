/**
 * One day in the app, in which each part finds what the ones before have left. No journey through a single
 * feature shows that.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { leaveNoJobs, untilFile } from "../../src/main/jobs/jobs.fixture.ts";
import type { Action } from "../../stand-ins/agent-cli/script.ts";
import { newComputer } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { repository } from "../git.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { openPhone } from "../phone.ts";
import { serveSite } from "../site.ts";
import { until } from "../until.ts";
import { openTab, webPageOf } from "./previewing.ts";
import {
  CONVERSATION,
  makeProject,
  makeWorktree,
  middleOf,
  newChat,
  pickFromMenu,
  pickItem,
  projectRow,
  type Visitor,
  visit,
  visitAgents,
  WORKING_LINE,
} from "./visitor.ts";

const GRACE = { email: "grace@example.com", name: "Grace Hopper", password: "a bug in relay 70" };
const PARTS = ["cart", "search", "prices"];
const PANES = ".is-split .agent-pane-title";
const VERDICTS = ".agent-review h3";
const ALLOW = ".agent-approval .t-btn--primary";
const quietly = (command: string, answer: string): Action => ({
  shell: `${command} > /dev/null && echo ${answer}`,
});
const verdict = (...issues: object[]): Action[] => [
  { say: JSON.stringify({ status: "APPROVED", summary: "The total.", issues }) },
];

test("a newcomer's first day leads from the account to the phone, and all of it is there the next morning", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const site = await serveSite({ "/": `<title>Shop</title><body style="background: lime">` });
  const computer = await newComputer(t, {
    signedIn: false,
    agents: ["claude", "codex"],
    env: display.env,
  });
  t.after(display.close);
  t.after(site.close);
  const { home, stage } = computer;
  computer.cloud.features.set(GRACE.email, { meetings: true, wren: true, remoteAccess: true });
  const shop = repository(join(home, "code", "shop"));
  let chatId = "";
  leaveNoJobs(t, () => [join(computer.dataDir, "jobs", chatId)]);
  writeFileSync(join(home, ".claude-stand-in-login"), "");
  writeFileSync(join(home, "prices.csv"), "item,price\nbread,3\n");

  const total = join(shop, "total.ts");
  stage.play({
    claude: {
      // The newest cue stands first, since a message can bring along what was said before.
      replies: {
        "Fill the cart": [{ say: "The cart is full." }],
        "Check the orders": [{ until: "away" }, { say: "Three new orders." }],
        "without tax": [
          quietly(`tamsel-memory trap "Prices come without tax" --proof "the list says so"`, "Noted."),
        ],
        "cent too high": [{ edit: total, old: "= 1", new: "= 0" }, { say: "Mended." }],
        '"build"': [quietly("tamsel-plan done 2", "The shop is built.")],
        "Add the prices up": [
          quietly("tamsel-plan set 'Write the total' 'Build the shop' 'Mend it'", "Three steps."),
          { write: total, content: "let total = 1;\n" },
          quietly("tamsel-plan done 1", "Written."),
          { tool: "Read", input: { file_path: total } },
          quietly(
            `tamsel-job start --key build --verify true --command 'echo 3 of 9; ${untilFile("built")}'`,
            "It is being built.",
          ),
        ],
        ...Object.fromEntries(PARTS.map((part) => [`Build the ${part}`, buildsPart(part)])),
      },
    },
    codex: {
      reviews: [
        verdict({ severity: "CRITICAL", file: "total.ts", line: 1, title: "The total is a cent too high" }),
        verdict(),
      ],
    },
  });

  // She makes an account, and signs in to her agent.
  const open = await computer.open();
  const newcomer = await visit(await open.pane("onboarding"));
  await newcomer.sees("#authName:focus");
  await display.picture("day-01-welcome");
  await newcomer.fill(GRACE.name, GRACE.email, GRACE.password);
  await newcomer.use('[aria-label="Sign in to Claude Code"]');
  await newcomer.sees("#agentLoginCode:focus");
  await newcomer.fill(GRACE.email);
  await newcomer.reads('[data-cli="claude"]', GRACE.email);
  await display.picture("day-02-agents");
  await newcomer.use("#setupContinue");

  // Two projects. Three agents work on the second, each in a worktree of its own and all of them in sight.
  const visitor = await visitAgents(open);
  await until(
    () => open.app.mainWindow.window()!.isFocused(),
    "the keyboard's move from set-up to the dashboard",
  );
  await makeProject(open, visitor, "letters");
  await makeProject(open, visitor, "shop");
  const builders: string[] = [];
  for (const part of PARTS) {
    await makeWorktree(visitor, "shop", part);
    builders.push(await newChat(visitor));
    await visitor.fill(`Build the ${part}`);
    await visitor.sees(WORKING_LINE);
  }
  await visitor.use("#agentListTab-active");
  for (const [at, id] of builders.slice(0, 2).entries()) {
    await pickFromMenu(visitor, `[data-chat-id="${id}"]`, "Open in split view");
    await visitor.readsAll(PANES, ["Build prices", "Build cart", "Build search"].slice(0, at + 2));
  }
  await display.picture("day-03-three-agents");
  stage.release("parts");
  for (const part of PARTS) await visitor.reads(".agent-chat-messages", `The ${part} is there.`);

  // With a file of prices, a fourth agent plans, asks before it writes, and starts a long build.
  await searchSettings(visitor, "approval levels");
  await visitor.choose("Approval levels");
  await visitor.use(".rail [data-view=agents]");
  await visitor.click(await middleOf(visitor, projectRow("shop")));
  await visitor.readsAll("#agentCrumbBranchName", ["main"]);
  chatId = await newChat(visitor);
  await visitor.use("#agentApprovalBtn:not([hidden])");
  await visitor.sees("[role=menu]");
  await visitor.press("Home");
  await visitor.enter();
  await visitor.sees("#agentApprovalBtn[data-level=ask]");
  await visitor.use("#agentModelBtn");
  await visitor.use('.agent-model-menu__tabs [data-value="reviewer"]');
  await visitor.use('[data-focus="review"]');
  await visitor.sees("#agentReviewerBtn:not([hidden])");
  await visitor.press("Escape");
  await visitor.press("Control+L");
  await visitor.press("Control+Shift+U");
  await answerDialog(open.app.desktop, "Attach files", [join(home, "prices.csv")]);
  await visitor.reads("#agentAttachments", "prices.csv");
  await visitor.press("Control+L");
  await visitor.fill("Add the prices up");
  await visitor.reads(".agent-approval", "total.ts");
  await display.picture("day-04-approval");
  await visitor.use(ALLOW);
  await visitor.reads(".agent-plan-count", "Step 2 of 3");
  await visitor.reads(WORKING_LINE, "build: 3 of 9");
  await display.picture("day-05-plan-and-job");
  writeFileSync(join(shop, "built"), "");
  await visitor.reads(CONVERSATION, "The shop is built.");

  // Another agent's review finds a fault. She looks at the change, and has it mended.
  await visitor.readsAll(VERDICTS, ["1 thing to fix"]);
  await visitor.use(".is-focused .agent-changes-head .t-btn");
  await visitor.reads(".agent-diff-body", "total = 1");
  await display.picture("day-06-review-and-changes");
  await visitor.use("[data-fix]");
  await visitor.use(ALLOW);
  await visitor.readsAll(VERDICTS, ["1 thing to fix", "Review complete"]);

  // The shop's page stands beside the chat, whose agent remembers a lesson.
  await openTab(visitor);
  await visitor.fill(site.url("/"));
  await webPageOf(visitor, display).shows("010");
  await visitor.click(await middleOf(visitor, ".is-focused .agent-composer textarea"));
  await visitor.fill("Remember that prices come without tax");
  await visitor.reads(CONVERSATION, "Noted.");
  await display.picture("day-07-page-and-lesson");

  // She turns notifications on, and what a schedule finds is told over the program that she writes in.
  await searchSettings(visitor, "agent notifications");
  await visitor.choose("Agent notifications");
  await visitor.use(".rail [data-view=scheduler]");
  await visitor.use("#schedulerBody [data-action=new]");
  await visitor.sees(".schedule-sheet textarea:focus");
  await visitor.type("Check the orders");
  await visitor.use("[data-analytics-id=scheduler_project_menu]");
  await pickItem(visitor, "shop");
  await visitor.use("[data-analytics-id=scheduler_sheet_create]:enabled");
  await visitor.use(".scheduler-row [data-action=more]");
  await pickItem(visitor, "Run now");
  const editor = await display.openEditor();
  stage.release("away");
  const card = await display.noticeCard();
  await display.picture("day-08-notice");
  assert.ok(await editor.hasKeyboard());
  await display.click(card.x + 200, card.y + 46);
  await visitor.reads(CONVERSATION, "Three new orders.");

  // On the sofa she goes on by phone.
  await visitor.use("#agentRemoteBtn:not([hidden])");
  await visitor.reads(".remote-state", "Sharing shop");
  const phone = await openPhone(
    t,
    String(await visitor.page.run("zpRemote.pairing().then(({ url }) => url)")),
  );
  await phone.tap("Check the orders", ".phone-chat");
  await phone.tap("Message your agent", "textarea");
  await phone.type("Fill the cart");
  await phone.tap("Send message");
  await phone.sees("The cart is full.");
  await phone.picture("day-09-phone");
  await visitor.reads(CONVERSATION, "The cart is full.");
  await visitor.press("Escape");
  await visitor.press("Control+Q").catch(() => {});
  assert.equal(await open.ended, 0);

  // The next morning everything is where it was.
  const tomorrow = await visitAgents(await computer.open());
  await tomorrow.readsAll(".agent-space-name", ["Default", "letters", "shop"]);
  await tomorrow.readsAll(".agent-worktree-item .agent-nav-name", PARTS);
  await tomorrow.readsAll(PANES, ["build-prices", "build-cart", "Check the orders"]);
  await tomorrow.reads(CONVERSATION, "The cart is full.");
  await display.picture("day-10-next-morning");
  await tomorrow.use(`[data-chat-id="${chatId}"]`);
  await tomorrow.readsAll(VERDICTS, ["1 thing to fix", "Review complete"]);
  await tomorrow.reads(".agent-plan-count", "2 of 3 done");
  await tomorrow.sees("#agentApprovalBtn[data-level=ask]");
  await tomorrow.use("#agentBell");
  await tomorrow.readsAll(".bell-title", ["Check the orders finished"]);
  await tomorrow.press("Escape");
  await tomorrow.use(".rail [data-view=scheduler]");
  await tomorrow.readsAll(".scheduler-name", ["Check the orders"]);
  assert.doesNotMatch(computer.log(), /\[(error|fatal|pages)\]/);
});

function buildsPart(part: string): Action[] {
  return [
    { write: `${part}.ts`, content: `export const ${part} = 1;\n` },
    { until: "parts" },
    { say: `The ${part} is there.` },
  ];
}

async function searchSettings(visitor: Visitor, words: string): Promise<void> {
  await visitor.press("Control+,");
  await visitor.sees("#view-settings:not([hidden]) .settings");
  await visitor.press("Control+F");
  await visitor.type(words);
}
