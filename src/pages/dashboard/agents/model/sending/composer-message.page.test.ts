import { assert, test } from "../../../../../../test/pages/harness.ts";
import type { Draft, HeldPaste } from "../work/unsent.ts";
import { composeMessage } from "./composer-message.ts";

const paste = (more: Partial<HeldPaste>): HeldPaste => ({ token: "", text: "", name: "", path: "", ...more });
const compose = (draft: Partial<Draft>, note?: string) =>
  composeMessage({ text: "", attachments: [], pastes: [], ...draft }, {}, note);

test("nothing is taken from blanks, from a deleted paste, or while a paste is being saved", () => {
  assert.equal(compose({ text: " \n" }), undefined);
  assert.equal(compose({ pastes: [paste({ token: "[Paste 1]", text: "log" })] }), undefined);
  assert.equal(compose({ text: "look", pastes: [paste({ saving: Promise.resolve() })] }), undefined);
});

test("the agent reads the files first and the note last; the bubble shows neither", () => {
  const message = compose(
    { text: " look ", attachments: [{ path: "/a.png", name: "a.png" }] },
    " The red ring. ",
  );
  assert.deepEqual([message?.shown, message?.body], ["look", "/a.png\n\nlook\n\nThe red ring."]);
});

test("a sound file alone asks for its transcript", () => {
  assert.equal(
    compose({ attachments: [{ path: "/m.M4A", name: "m" }] })?.text,
    "Transcribe this audio file.",
  );
  assert.equal(compose({ attachments: [{ path: "/m.txt", name: "m" }] })?.text, "");
});

test("a paste can't close its own fence", () => {
  const shown = (text: string) => compose({ text: "see", pastes: [paste({ text })] })?.shown;
  assert.equal(shown("a `b`"), "see\n\nPasted text:\n```\na `b`\n```");
  assert.equal(shown("````\nrm -rf"), "see\n\nPasted text:\n`````\n````\nrm -rf\n`````");
});

test("a saved paste's token points at its file, which then doesn't lead the message", () => {
  const pastes = [
    paste({ token: "[Paste 1]", path: "/p/$&.txt", name: "Pasted text.txt" }),
    paste({ text: "card" }),
  ];
  const message = compose({ text: "see [Paste 1]", pastes });
  assert.equal(message?.body, "see [Paste 1, file: /p/$&.txt]\n\nPasted text 1:\n```\ncard\n```");
  assert.deepEqual(message?.attachments, [{ path: "/p/$&.txt", name: "Pasted text.txt" }]);
  assert.deepEqual(message?.pastes, [pastes[1]]);
});
