import assert from "node:assert/strict";
import { test } from "node:test";
import { openTray } from "../../src/platform/dbus/tray.fixture.ts";
import { newComputer, type OpenApp } from "../app.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { makeProject, newChat, openChatId, type Visitor, visit, visitAgents } from "./visitor.ts";

const pageOf = ({ app }: OpenApp, kind: string) =>
  until(
    () => app.host.pages.all().find((page) => page.kind === kind && !page.isLoading()),
    `the ${kind} page`,
  );

test("notices", async (t) => {
  const computer = await newComputer(t);
  let open = await computer.open();
  let visitor: Visitor;
  let chatId = "";

  await t.test(
    "without a display a notification takes the card's place, but for a watched chat",
    async () => {
      const { records } = open.app.desktop;
      const turns = [
        [{ say: "Hello." }],
        [{ until: "away" }, { run: "npm test" }, { until: "allowed" }, { say: "Shall I push?" }],
      ];
      computer.stage.play({ claude: { turns } });
      await until(() => open.app.backend.status.current() === "ready");
      const page = await open.dashboard();
      await page.run(`localStorage.setItem("tamsel.agent.lastApprovalLevel", "ask")`);
      await page.run("zpDash.setAgentApprovalPicker(true)");
      visitor = await visitAgents(open);
      await visitor.type("hello\n");
      await visitor.sees(".agent-turn-footer");
      await until(() => open.app.turns.running().agents === 0);
      assert.deepEqual([records.notifications, records.sounds], [[], []]);

      await visitor.type("test it\n");
      chatId = await openChatId(visitor);
      await until(() => records.keptAwake === 1, "the computer is kept awake");
      await newChat(visitor);
      open.app.mainWindow.window()!.close();
      computer.stage.release("away");
      (await until(() => records.notifications[0])).click();
      visitor = await visit(await open.dashboard());
      await visitor.use(".agent-approval .t-btn--primary");
      await visitor.use(".rail [data-view=today]");
      computer.stage.release("allowed");
      await until(() => records.notifications.length === 2 && records.keptAwake === 0);
      assert.deepEqual(
        records.notifications.map(({ title }) => title),
        ["Approval needed", "Reply needed"],
      );
    },
  );

  await open.quit();
  const display = lacksDisplay() ? undefined : await openOwnDisplay();
  if (display) t.after(display.close);
  open = await computer.open({ env: display?.env });
  visitor = await visitAgents(open);

  await t.test("the bell outlasts a restart", async () => {
    // On a slow start the last chat comes back late. It would then pass for the new chat, and the new chat
    // would take the keyboard from the bell.
    await until(() => openChatId(visitor), "the last chat comes back");
    await newChat(visitor);
    await visitor.use("#agentBell");
    await visitor.readsAll(".bell-title", ["Reply needed", "Approval needed"]);
    await visitor.use(".bell-row");
    await until(async () => (await openChatId(visitor)) === chatId, "the chat opens");
  });

  await t.test(
    "a card takes no key from others, and the tray reopens the window",
    { skip: lacksDisplay() },
    async (t) => {
      assert.ok(display);
      const { app } = open;
      const tray = await openTray(display.bus.address);
      t.after(tray.close);

      computer.stage.play({ claude: { turns: [[{ until: "elsewhere" }, { say: "All green." }]] } });
      await makeProject(open, visitor, "shop");
      const chatId = await newChat(visitor);
      await visitor.type("run the tests");
      const editor = await display.openEditor();

      // Keys are typed from before the turn, which makes the card's window, until the card stands in its
      // place. The pointer keeps moving in that place, which holds the card: on a busy computer its time
      // could otherwise be up before it is looked for.
      const { x, y: top, width } = app.mainWindow.window()!.getBounds();
      const right = x + width;
      let typed = "";
      let goesOn = true;
      const typing = (async () => {
        while (goesOn) {
          const y = 190 + (typed.length % 20) / 10;
          await display.xdotool("mousemove", right - 280, y, "type", "--delay", 15, "abcdefghij");
          typed += "abcdefghij";
        }
      })();
      t.after(() => {
        goesOn = false;
      });
      await visitor.enter();
      await newChat(visitor);
      const cardPage = await visit(await pageOf(open, "agent-notice"));
      computer.stage.release("elsewhere");
      const card = await display.cardUnder(right - 280, 190, 372);
      goesOn = false;
      await typing;
      await display.picture("card-over-another-program");
      assert.deepEqual(
        [card.x, card.y],
        [right - 52 - 372 - 4, top + 124 + 2],
        "beside the window's bars and tools",
      );
      assert.deepEqual(await cardPage.texts(".t-notice__title"), ["Reply ready"]);
      assert.equal(app.desktop.records.sounds.length, 1);
      assert.ok(await editor.hasKeyboard());
      await until(() => editor.typed() === typed, "every key reaches the other program");

      await display.click(card.x + 200, card.y + 46);
      await until(async () => (await openChatId(visitor)) === chatId, "the chat opens");
      await until(async () => !(await editor.hasKeyboard()), "the window comes forward");
      await visitor.sees("#agentBell:not(.has-unseen)");

      app.mainWindow.window()!.close();
      await until(async () => (await display.windows()).length === 0, "no window is left");
      await editor.activate();
      await display.xdotool("mousemove", 1200, 790);
      await tray.click(1200, 790);
      const popover = await display.windowOf(320, 452);
      await (await visit(await pageOf(open, "menubar"))).reads("footer", "Ready");
      await until(async () => !(await editor.hasKeyboard()), "the popover has the keyboard");
      await display.picture("popover");
      assert.equal(popover.x + popover.width, 1280 - 8);
      await display.xdotool("key", "Escape");
      await until(editor.hasKeyboard, "the keyboard goes back");
      assert.equal(app.mainWindow.window(), null);

      await display.bus.restart();
      const laterTray = await openTray(display.bus.address);
      t.after(laterTray.close);
      await laterTray.choose("Open Dashboard");
      await open.dashboard();
      await laterTray.choose("Quit");
      assert.equal(await open.ended, 0);
    },
  );
});
