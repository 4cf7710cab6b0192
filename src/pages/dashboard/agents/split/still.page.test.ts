/** Going from one chat to the other, side by side, moves none of them. */
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { paneForChat, paneSlots } from "../model/panes.ts";
import { click, control, isSeen, settled, strip } from "../preview/column.fixture.ts";
import { openPanes } from "./panes.fixture.ts";

const boxes = () => JSON.stringify(paneSlots.panes.map(({ root }) => root.getBoundingClientRect()));

async function goTo(id: string): Promise<void> {
  await person.click(messageBox(paneForChat(id)!));
  await settled();
}

test("the preview and the terminal stay open or closed, and show the tabs of the chat's own place", async () => {
  await openPanes();
  let made = 0;
  bridge.answer("createShell", ({ cwd = "" }) => ({
    ok: true,
    shell: { id: `s${++made}`, cwd, status: "running", startedAt: 0 },
  }));
  const shown = () => [strip(), strip("agentShellTabs")];
  const steps = async (wanted: Record<string, string[]>) => {
    const before = boxes();
    for (const id of ["a", "b", "a", "b"]) {
      await goTo(id);
      assert.deepEqual([boxes(), ...shown()], [before, ...wanted[id]!], id);
    }
  };
  await steps({ a: ["[shop]", ""], b: ["", ""] });
  await picture("split-without-tabs");
  await click("New browser tab");
  await steps({ a: ["[shop]", ""], b: ["[New tab]", ""] });
  await click("Open a terminal in the project");
  await steps({ a: ["[shop]", ""], b: ["[New tab]", "[tree]"] });
  await goTo("a");
  // No command that is meant for one project runs in the shell of another.
  await person.click(control("New terminal"));
  await settled();
  assert.deepEqual(
    bridge.calls("createShell").map(([{ cwd }]) => cwd),
    ["/code/tree", "/work/shop"],
  );
  await steps({ a: ["[shop]", "[shell 1]"], b: ["[New tab]", "[tree]"] });
  await click("Close preview");
  await click("Close terminal");
  await steps({ a: ["", ""], b: ["", ""] });
});

test("an agent's page waits in its own chat's place", async () => {
  await openPanes();
  await goTo("a");
  const page = { id: "made", url: "http://localhost:4000/", agent: "Claude", chatTitle: "b", chat: "b" };
  bridge.push("onPreviewAgentTab", { ...page, place: "", partition: "" });
  await settled();
  assert.equal(strip(), "[shop]");
  await goTo("b");
  assert.equal(strip(), "[localhost]");
});

test("an empty message box is one row high, with the keyboard in it or not", async () => {
  await openPanes();
  const rows = () =>
    ["a", "b"].map((id) => {
      const box = messageBox(paneForChat(id)!);
      return Math.floor(box.clientHeight / Number.parseFloat(getComputedStyle(box).lineHeight));
    });
  assert.deepEqual(rows(), [1, 1]);
  await goTo("a");
  assert.deepEqual(rows(), [1, 1]);
  await person.type("one");
  await person.press("Shift+Enter");
  await person.type("two");
  assert.deepEqual(rows(), [2, 1]);
});

test("text is selected in the other pane as in one's own", async () => {
  await openPanes();
  await goTo("b");
  for (const id of "ba") {
    const answer = [...paneForChat(id)!.root.querySelectorAll("p")].find((one) =>
      one.textContent.startsWith("Answer of"),
    )!;
    answer.scrollIntoView({ block: "center" });
    await settled();
    const words = document.createRange();
    words.selectNodeContents(answer);
    const { left, right, top, height } = words.getBoundingClientRect();
    const y = top + height / 2;
    await person.drag({ x: left + 1, y }, { x: right, y });
    assert.equal(getSelection()!.toString(), `Answer of ${id}`);
  }
});

test("Browser opens a new tab, also in a preview that was closed", async () => {
  await openPanes();
  await goTo("a");
  await click("Close preview");
  await click("Open a web page in the preview");
  assert.equal(strip(), "shop [New tab]");
  assert.ok(isSeen("agentPreviewPane") && control("Close preview"));
  await until(() => document.activeElement?.id === "agentPreviewAddress");
});
