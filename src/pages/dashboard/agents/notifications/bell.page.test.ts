import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { bridge, openAgentsView, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { NotificationItem } from "../../../../common/contract/records/outputs.ts";
import { ask, openWith } from "../conversation/conversation.fixture.ts";
import { messageBox, readComposer } from "../model/chats/message-box.ts";
import { element } from "../model/frame.ts";
import { focusedPane } from "../model/panes.ts";

const entry = (id: string, minutes: number, seen: boolean): NotificationItem => ({
  id,
  seen,
  chatId: "gone",
  scheduleId: "",
  state: "unread",
  agent: "Claude",
  place: "shop",
  title: id,
  at: Date.now() - minutes * 60_000,
});
const tell = (...items: NotificationItem[]) =>
  bridge.push("onNotifications", { items, unseen: items.filter(({ seen }) => !seen).length });
const listed = () =>
  [...document.querySelectorAll(".bell-list h3, .bell-title, .bell-age")]
    .map((one) => one.textContent)
    .join(", ");
const isOpen = () => element("agentBell")!.ariaExpanded === "true";

test("what is new stays marked while the panel is open, and counts as seen at once", async () => {
  await openAgentsView();
  let marks = 0;
  bridge.answer("markNotificationsSeen", () => {
    marks++;
    return { ok: true };
  });
  const bell = element("agentBell")!;
  const older = [entry("b", 60, true), entry("c", 1440, true)];
  tell(entry("a", 59, false), ...older);
  assert.equal(bell.ariaLabel, "Notifications, 1 new");

  await person.click(bell);
  await until(isOpen);
  tell(entry("z", 0, false), entry("a", 59, true), ...older);
  assert.equal(listed(), "New, z, Just now, a, 59 min ago, Earlier, b, 1 h ago, c, 1 d ago");
  assert.equal(bell.ariaLabel, "Notifications");
  await until(() => marks === 2);
  await assertAccessible("the bell's list");
  await picture("bell");

  document.querySelector<HTMLElement>(".bell-row")!.click();
  await until(() => toastText() === "That chat is no longer available.");
  assert.ok(isOpen());

  tell(entry("z", 0, true));
  await person.press("Escape");
  assert.deepEqual([isOpen(), document.activeElement === bell], [false, true]);
  await person.press("Enter");
  await until(isOpen);
  assert.equal(document.activeElement?.ariaLabel, "Close notifications", "by keyboard it goes on there");
  assert.equal(listed(), "Earlier, z, Just now");

  tell();
  assert.equal(document.querySelector(".bell-list .t-empty__title")?.textContent, "No notifications");
  await assertAccessible("the empty list");
  await picture("bell-empty");
  await person.press("Escape");
});

test("beside the open panel a press does what it says, and each word typed is the chat's", async () => {
  await ask(await openWith([]));
  const bell = element("agentBell")!;
  const open = async () => {
    await person.click(bell);
    await until(isOpen);
  };
  await open();
  await person.type("please look");
  assert.equal(readComposer(focusedPane()).text, "please look");
  await person.press("Escape");
  assert.deepEqual([isOpen(), bridge.calls("chatStop")], [false, []]);

  await open();
  const { left, top } = messageBox(focusedPane()).getBoundingClientRect();
  await person.click({ x: left + 20, y: top + 10 });
  assert.deepEqual([isOpen(), document.activeElement], [false, messageBox(focusedPane())]);
});
