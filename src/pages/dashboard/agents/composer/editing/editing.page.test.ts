import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { project } from "../../../../../../test/pages/agents/records.ts";
import { bridge, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { draftOf, focusComposer, readComposer, unmadeChatIn } from "../../model/chats/message-box.ts";
import { openChat, setActiveSpace } from "../../model/chats/open-chat.ts";
import { rememberPrompt } from "../../model/chats/prompt-history.ts";
import { openInSplit } from "../../model/chats/split.ts";
import { focusedPane, paneForChat } from "../../model/panes.ts";
import { state } from "../../model/state.ts";
import { queueFor } from "../../model/work/send-state.ts";
import {
  becomes,
  box,
  drawn,
  openComposer,
  openWelcome,
  PROJECT,
  queue,
  queueButton,
  send,
  sent,
  startTurn,
} from "../composer.fixture.ts";

const LOG = "a line\n".repeat(12);
const token = (number: number) => `[Pasted text #${number} +12 lines]`;

async function open(start: () => Promise<void> = openComposer): Promise<void> {
  await start();
  let pastes = 0;
  Object.assign(window.zpAgent, { filePath: () => "" });
  bridge.answer("saveDroppedFile", ({ name }) => ({ ok: true, path: `/drops/${name}` }));
  bridge.answer("savePastedText", () => ({ ok: true, path: `/agent-pastes/${++pastes}`, name: "" }));
}

function clipboardEvent(type: string, clipboardData = new DataTransfer()): DataTransfer {
  box().dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }));
  return clipboardData;
}

function paste(content: string | File, type = "text/plain"): void {
  const data = new DataTransfer();
  if (content instanceof File) data.items.add(content);
  else data.setData(type, content);
  clipboardEvent("paste", data);
}

/** The words, then the files' names, then the pastes' files. */
function held(chatId = "a"): string {
  const { text, attachments, pastes } = readComposer(paneForChat(chatId)!);
  return [text, ...attachments.map(({ name }) => name), ...pastes.map(({ path }) => path)].join("|");
}

test("what is typed, pasted and attached is undone and redone in order", async () => {
  await open();
  const states = ["", "see", "see|a.txt", `see ${token(1)} |a.txt|/agent-pastes/1`, "see  |a.txt", ""];
  await person.compose("se");
  await person.finishComposing("see");
  paste(new File(["x"], "a.txt"));
  await becomes(held, states[2]);
  paste(LOG);
  await becomes(held, states[3]);
  for (const key of ["ArrowLeft", "Backspace", "Control+a", "Delete"]) await person.press(key);

  for (const [key, order] of [
    ["Control+z", states.toReversed()],
    ["Control+Shift+Z", states],
  ] as const)
    for (const state of order) {
      assert.equal(held(), state);
      await person.press(key);
    }
});

test("a key that deletes a word takes all of a paste's token", async () => {
  for (const keys of [
    ["Control+Backspace", "Control+Backspace"],
    ["Home", "Control+Delete", "Control+Delete"],
  ]) {
    await open();
    await person.type("see ");
    paste(LOG);
    await person.type("please");
    for (const key of keys) await person.press(key);
    assert.deepEqual([held().includes("Pasted"), held().includes("/agent-pastes/")], [false, false]);
    await person.press("Control+z");
    assert.equal(held().includes(`${token(1)} `), true);
  }
  // It takes no more than from other text: at the start of a line only the line break.
  for (const [text, left] of [
    [`see ${token(1)}.\n`, `see ${token(1)}.`],
    [`see ${token(1)} ...`, `see ${token(1)} `],
    [`see ${token(1)}, `, "see "],
  ] as const) {
    box().value = text;
    await person.press("Control+Backspace");
    assert.equal(box().value, left);
  }
});

test("a path that is dropped from an editor's tree stays when the user types on", async () => {
  await openComposer();
  await person.dropText(box(), "/shop/cart.js");
  await person.type(" is slow");
  await becomes(() => box().value, "/shop/cart.js is slow");
});

test("what undo changes in a long draft comes into sight", async () => {
  await open();
  box().value = "a requirement\n".repeat(40);
  for (const place of [0, box().value.length]) {
    box().setSelectionRange(place, place);
    await person.type("new");
  }
  const halfway = (box().scrollHeight - box().clientHeight) / 2;
  for (const isAtEnd of [true, false]) {
    await person.press("Control+z");
    assert.equal(box().scrollTop > halfway, isAtEnd);
  }
  assert.equal(box().scrollTop < 10, true);
});

test("a copied composer comes back whole under a free number", async () => {
  await open();
  paste(LOG);
  paste(new File(["x"], "a.txt"));
  await becomes(held, `${token(1)} |a.txt|/agent-pastes/1`);
  await person.press("Control+a");
  const clip = clipboardEvent("cut");
  assert.deepEqual([held(), clip.getData("text/plain")], ["", `${LOG}\n/drops/a.txt`]);

  paste(LOG);
  clipboardEvent("paste", clip);
  await becomes(held, `${token(1)} ${token(2)} |a.txt|/agent-pastes/2|/agent-pastes/1`);
  await person.press("Enter");
  await until(() => sent().length === 1);
  assert.match(sent()[0]!, /^\/drops\/a\.txt\n\n.*#1 .*pastes\/2\] .*#2 .*pastes\/1\]$/);
  await person.press("Control+z");
  assert.equal(held(), "");
});

test("a part of a message that is cut or copied takes its pasted text along", async () => {
  await open();
  await person.type("read ");
  paste(LOG);
  await becomes(held, `read ${token(1)} |/agent-pastes/1`);
  await person.type("now");
  box().setSelectionRange(5, 5 + token(1).length);
  const clip = clipboardEvent("cut");
  assert.deepEqual([held(), clip.getData("text/plain")], ["read  now", LOG.trimEnd()]);
  await person.press("Control+End");
  clipboardEvent("paste", clip);
  await becomes(held, `read  now${token(1)}|/agent-pastes/1`);
  await person.press("Enter");
  await until(() => sent().length === 1);
  assert.match(sent()[0]!, /file: \/agent-pastes\/1\]$/);
});

test("a web page that was given a copied composer can't have a file attached with it", async () => {
  await open();
  await person.type("see");
  paste(new File(["x"], "a.txt"));
  await becomes(held, "see|a.txt");
  await person.press("Control+a");
  const type = "application/x-tamsel-composer";
  const clip = clipboardEvent("cut").getData(type);
  const words = "see\n\n/drops/a.txt";
  const given = (content: string, plain: string) => {
    const data = new DataTransfer();
    data.setData(type, content);
    data.setData("text/plain", plain);
    return data;
  };
  for (const [data, pasted] of [
    [given(clip.replaceAll("a.txt", ".ssh/id"), words), words],
    [given(clip, "npm install"), "npm install"],
    [given(clip, words), "see|a.txt"],
  ] as const) {
    clipboardEvent("paste", data);
    assert.equal(held(), pasted);
    await person.press("Control+a");
    await person.press("Delete");
  }
});

test("a long paste that waits behind a turn keeps its file through Edit, beside another one too", async () => {
  await open();
  await startTurn();
  bridge.answer("chatJoin", () => ({ ok: false, reason: "settings" }));
  paste(LOG);
  await becomes(held, `${token(1)} |/agent-pastes/1`);
  await person.press("Enter");
  await becomes(() => queue().length, 1);
  paste(LOG);
  await becomes(held, `${token(1)} |/agent-pastes/2`);
  await person.click(queueButton(0, "edit"));
  await becomes(held, `${token(1)}\n\n${token(2)}|/agent-pastes/2|/agent-pastes/1`);
  await person.press("Backspace");
  await becomes(held, `${token(1)}\n\n|/agent-pastes/2`);
});

test("a saved paste shows under the pointer, and one that can't be saved is back in the box", async () => {
  await open();
  paste(new File(["x"], "a.txt"));
  paste(LOG);
  await until(() => drawn(".agent-tile"));
  const { left, top } = box().getBoundingClientRect();
  await person.move({ x: left + 40, y: top + 10 });
  await until(() => drawn(".agent-peek pre")?.textContent === LOG);
  await assertAccessible("a tile and a paste");
  await picture("composer-peek");
  await person.type("x");

  bridge.answer("savePastedText", () => ({ ok: false, error: "The disk is full." }));
  const release = bridge.hold("savePastedText");
  paste(LOG);
  await person.press("Enter");
  release();
  await becomes(held, `${token(1)} x ${LOG} |a.txt|/agent-pastes/1`);
  assert.deepEqual(sent(), []);
});

test("a project's first message is not sent either if its pasted log can't be saved", async () => {
  await open(openWelcome);
  bridge.answer("savePastedText", () => ({ ok: false, error: "The disk is full." }));
  const release = bridge.hold("savePastedText");
  focusComposer();
  paste(LOG);
  await person.press("Enter");
  release();
  await until(() => toastText().includes("The pasted text is back in the box."));
  await becomes(() => [box().value, sent()], [`${LOG} `, []]);
});

test("a slow file lands in its own pane, and never in a chat that came on screen meanwhile", async () => {
  await open();
  let release = bridge.hold("saveDroppedFile");
  paste(new File(["x"], "late.txt"));
  await openChat("b");
  release();
  await until(() => document.body.textContent.includes("The chat changed before the paste finished"));
  assert.equal(held("b"), "");

  release = bridge.hold("saveDroppedFile");
  paste(new File(["x"], "mine.txt"));
  await openInSplit("a");
  release();
  await becomes(() => [held("a"), held("b")], ["", "|mine.txt"]);
});

test("a message that is sent before its pasted picture or log is saved waits for it", async () => {
  for (const [save, content, message] of [
    ["saveDroppedFile", new File(["x"], "shot.png"), "/drops/shot.png\n\nwhat is this?"],
    ["savePastedText", LOG, "what is this? [Pasted text #1 +12 lines, file: /agent-pastes/1]"],
  ] as const) {
    await open();
    const release = bridge.hold(save);
    await person.type("what is this?");
    paste(content);
    await person.press("Enter");
    release();
    await becomes(sent, [message]);
    assert.equal(held(), "");
  }
});

test("a picture alone is sent as well when Enter comes before it is saved", async () => {
  for (const view of [undefined, openWelcome]) {
    await open(view);
    const release = bridge.hold("saveDroppedFile");
    focusComposer();
    paste(new File(["x"], "shot.png"));
    await person.press("Enter");
    await person.type("and th");
    release();
    await becomes(() => [sent(), box().value], [["/drops/shot.png"], "and th"]);
  }
});

test("a picture alone is sent to the new chat as well when Enter comes before that is there", async () => {
  for (const isSaved of [true, false]) {
    await open();
    const [save, make] = [bridge.hold("saveDroppedFile"), bridge.hold("prepareAgent")];
    paste(new File(["x"], "old.png"));
    await person.press("Control+T");
    paste(new File(["x"], "new.png"));
    if (isSaved) {
      save();
      await becomes(held, "|old.png|new.png");
    }
    await person.press("Enter");
    save();
    make();
    await becomes(sent, ["/drops/new.png"]);
    assert.equal(bridge.calls("chatSend")[0]![0].chatId === "a", false);
  }
});

test("a second message that is sent meanwhile waits for its own picture or log too", async () => {
  for (const second of [LOG, new File(["x"], "two.png")])
    for (const first of [LOG, new File(["x"], "one.png")]) {
      await open();
      const releases: (() => void)[] = [];
      const slow = (path: string) => {
        const { promise, resolve } = Promise.withResolvers<void>();
        releases.push(resolve);
        return promise.then(() => ({ ok: true as const, path, name: "" }));
      };
      bridge.answer("saveDroppedFile", ({ name }) => slow(`/drops/${name}`));
      bridge.answer("savePastedText", () => slow(`/agent-pastes/${releases.length}`));
      for (const [words, content] of Object.entries({ one: first, two: second })) {
        await person.type(words);
        const before = releases.length;
        paste(content);
        await person.press("Enter");
        await until(() => releases.length > before);
      }
      releases[0]!();
      await until(() => sent().length === 1);
      releases[1]!();
      await becomes(() => queueFor("a").map(({ attachments }) => attachments.length), [1]);
      assert.match(sent()[0]!, /^(\/drops\/one.png\n\none|one .*\/agent-pastes\/0\])$/);
      assert.equal(held(), "");
    }
});

test("a message that waits for its picture goes though the user has turned to another agent", async () => {
  for (const turn of [() => openInSplit("b"), () => openChat("b"), () => person.press("Control+T")]) {
    await open();
    const release = bridge.hold("saveDroppedFile");
    await person.type("what is this?");
    paste(new File(["x"], "shot.png"));
    await person.press("Enter");
    await turn();
    await until(() => state.activeChatId !== "a");
    await person.type("and you");
    release();
    await becomes(sent, ["/drops/shot.png\n\nwhat is this?"]);
    assert.deepEqual([draftOf("a").attachments, box().value], [[], "and you"]);
  }
});

test("a picture that is pasted while a new chat is being made goes there, and one from before stays", async () => {
  await open();
  const [save, make] = [bridge.hold("saveDroppedFile"), bridge.hold("prepareAgent")];
  paste(new File(["x"], "old.png"));
  await person.press("Control+T");
  paste(new File(["x"], "new.png"));
  save();
  await becomes(held, "|old.png|new.png");
  await person.type("Fix this\n");
  make();
  await becomes(sent, ["/drops/new.png\n\nFix this"]);
  await openChat("a");
  assert.equal(held(), "|old.png");
});

test("a picture that comes later than the new chat it was pasted for is still sent there", async () => {
  for (const isFirst of [true, false]) {
    await open(isFirst ? openWelcome : openComposer);
    const [save, make] = [bridge.hold("saveDroppedFile"), bridge.hold("prepareAgent")];
    await (isFirst ? send("First") : person.press("Control+T"));
    paste(new File(["x"], "new.png"));
    await person.type("Fix this\n");
    make();
    await until(() => ![null, "a"].includes(state.activeChatId));
    save();
    const bodies = () => [...sent(), ...queueFor(state.activeChatId!).map(({ body }) => body)];
    await becomes(bodies, [...(isFirst ? ["First"] : []), "/drops/new.png\n\nFix this"]);
  }
});

test("a picture that is pasted after Ctrl+T doesn't go with a message of the old chat that still waits", async () => {
  await open();
  const [save, make] = [bridge.hold("savePastedText"), bridge.hold("prepareAgent")];
  await person.type("read");
  paste(LOG);
  await person.press("Enter");
  await person.press("Control+T");
  paste(new File(["x"], "new.png"));
  await becomes(() => readComposer(focusedPane()).attachments.length, 1);
  save();
  await until(() => sent().length === 1);
  assert.equal(sent()[0]!.includes("new.png"), false);
  make();
  await until(() => state.activeChatId !== "a");
  await becomes(() => held(state.activeChatId!), "|new.png");
});

test("whoever comes back before the new chat is there sends the old one's agent a picture with its words", async () => {
  await open();
  bridge.hold("prepareAgent");
  await person.press("Control+T");
  await openChat("b");
  await openChat("a");
  focusComposer();
  paste(new File(["x"], "shot.png"));
  await becomes(held, "|shot.png");
  await person.type("what is this?\n");
  await becomes(sent, ["/drops/shot.png\n\nwhat is this?"]);
});

test("a picture for a new chat doesn't come into the old one's box after one more Ctrl+T", async () => {
  await open();
  const [save, make] = [bridge.hold("saveDroppedFile"), bridge.hold("prepareAgent")];
  await person.press("Control+T");
  paste(new File(["x"], "new.png"));
  await person.press("Control+T");
  await until(() => bridge.calls("saveDroppedFile").length === 1);
  save();
  for (let frames = 0; frames < 3; frames++) await frame();
  make();
  await until(() => state.activeChatId !== "a");
  assert.deepEqual(draftOf("a").attachments, []);
});

test("a picture for a project's first chat never lands in another project's", async () => {
  const blog = project("blog");
  for (const words of ["", "Fix this\n"]) {
    await open(() => openWelcome({ projects: [PROJECT, blog] }));
    const release = bridge.hold("saveDroppedFile");
    focusComposer();
    paste(new File(["x"], "shot.png"));
    await person.type(words);
    setActiveSpace(blog.id);
    release();
    await until(() => words || toastText().startsWith("The chat changed before the paste finished"));
    // With words it waits there for the user's next Enter.
    await becomes(() => draftOf(unmadeChatIn(PROJECT.id)).attachments.length, words ? 1 : 0);
    assert.deepEqual(readComposer(focusedPane()).attachments, []);
  }
});

test("Up recalls from the first line on screen, and never loses the draft", async () => {
  await open();
  for (const text of ["one", "two", "two"]) await rememberPrompt("a", text);
  await rememberPrompt("b", "elsewhere");
  const draft = "a long paragraph that wraps ".repeat(5);
  paste(draft);
  const steps = [
    ["Up", draft],
    ["Up", "two"],
    ["Up", "one"],
    ["Up", "one"],
    ["Down", "two"],
    ["Down", draft],
  ];
  for (const [key, text] of steps) {
    await person.press(`Arrow${key}`);
    assert.equal(box().value, text);
  }
  for (const key of ["ArrowUp", "ArrowUp", "x", "Control+z", "Control+z"]) await person.press(key);
  assert.equal(box().value, draft);
});

test("Up and Enter send a long paste again with its file, and Down brings the draft's own paste back", async () => {
  await open();
  bridge.answer("previewReadFile", () => ({ ok: false, error: "Too long." }));
  paste(LOG);
  await becomes(held, `${token(1)} |/agent-pastes/1`);
  await person.press("Enter");
  await becomes(() => sent().length, 1);
  paste(LOG);
  await becomes(held, `${token(1)} |/agent-pastes/2`);
  await person.press("ArrowUp");
  await becomes(held, `${token(1)}|/agent-pastes/1`);
  await person.press("ArrowDown");
  await becomes(held, `${token(1)} |/agent-pastes/2`);
  for (const key of ["ArrowUp", "Enter"]) await person.press(key);
  await becomes(() => sent().at(-1), `${token(1).slice(0, -1)}, file: /agent-pastes/1]`);
});

test("Tab takes the suggestion for the newest answer, and it is sent as not the user's own words", async () => {
  await open();
  const newest = bridge.chats.get("a")!.messages.findLast(({ kind }) => kind === "text")!.id;
  const suggest = (afterMessageId: string) =>
    bridge.push("onChatEvent", { chatId: "a", kind: "suggestion", text: "go on", afterMessageId });
  suggest("older");
  assert.match(box().placeholder, /^Ask to make changes/);
  suggest(newest);
  assert.equal(box().placeholder, "go on   ⇥ Tab");
  for (const key of ["Tab", "Enter"]) await person.press(key);
  await becomes(
    () => bridge.calls("chatSend").map(([{ text, suggested }]) => [text, suggested]),
    [["go on", true]],
  );
});
