/** A press gives its pane the focus, and the view draws that while the button is still down. */
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { beginChatRename } from "../dialogs/rename-field.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { messageBox, replaceDraft } from "../model/chats/message-box.ts";
import { type Pane, paneForChat } from "../model/panes.ts";
import { settled } from "../preview/column.fixture.ts";
import { openPanes } from "./panes.fixture.ts";

const pane = (id: string) => paneForChat(id)!;

function isInReach(button: HTMLElement): boolean {
  const { x, y, width, height } = button.getBoundingClientRect();
  return width > 0 && button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
}

/** The pane's buttons that get no click when they are pressed from elsewhere. What they would do is not done. */
async function lostPresses(pressed: Pane, goElsewhere: () => unknown): Promise<string[]> {
  let clicked: EventTarget[] = [];
  const listening = new AbortController();
  const hear = (event: Event) => {
    clicked = event.composedPath();
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const lost: string[] = [];
  let presses = 0;
  for (const button of pressed.root.querySelectorAll<HTMLElement>("button, summary")) {
    await goElsewhere();
    await frame();
    await frame();
    if (!isInReach(button)) continue;
    clicked = [];
    window.addEventListener("click", hear, { capture: true, signal: listening.signal });
    await person.click(button);
    if (!clicked.includes(button)) lost.push(button.ariaLabel ?? button.textContent);
    presses++;
  }
  listening.abort();
  assert.ok(presses >= 10, `only ${presses} buttons were in reach`);
  return lost;
}

test("every button of a pane gets the press that comes from the other one", async () => {
  await openPanes();
  const from = (id: string) => () => messageBox(pane(id)).focus();
  assert.deepEqual(
    [await lostPresses(pane("a"), from("b")), await lostPresses(pane("b"), from("a"))],
    [[], []],
  );
});

test("also while a menu is open, a name is edited, the drafts are long, or the agents speak", async () => {
  const toB = () => messageBox(pane("b")).focus();
  await openPanes();
  const openMenu = () => {
    toB();
    if (!menu.isOpen()) pane("b").part("agentModelBtn").click();
  };
  assert.deepEqual(await lostPresses(pane("a"), openMenu), [], "a menu is open");
  menu.close(true);

  const row = document.querySelector<HTMLElement>('.agent-list-item[data-chat-id="b"]')!;
  const editName = () => {
    toB();
    beginChatRename(row, findChat("b")!);
  };
  assert.deepEqual(await lostPresses(pane("a"), editName), [], "a name is edited");

  for (const id of "ab") {
    const attachments = ["one.txt", "two.txt"].map((name) => ({ path: `/tmp/${name}`, name }));
    replaceDraft(id, { text: "a line\n".repeat(20), attachments, pastes: [] });
  }
  await settled();
  assert.deepEqual(await lostPresses(pane("a"), toB), [], "the drafts are long");

  const speaking = setInterval(() => {
    for (const turn of bridge.turns.values()) turn.stream("More words, and more of them.\n\n");
  }, 30);
  assert.deepEqual(await lostPresses(pane("a"), toB), [], "the agents speak");
  clearInterval(speaking);
});

test("the view draws again after a press that nobody hears the end of", async () => {
  await openPanes();
  window.dispatchEvent(new PointerEvent("pointerdown"));
  const start = performance.now();
  bridge.turns.get("a")!.stream("Words at last");
  await until(() => pane("a").root.textContent.includes("Words at last"));
  assert.ok(performance.now() - start > 1000, "and not before, since a click may still come");
});
