import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { AT_REST, CONVERSATION, openChatId, savedRows, visit, WORKING_LINE } from "./visitor.ts";

test("a newcomer goes from the first start to a streamed answer with the keyboard alone", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const { stage, home } = open.computer;
  stage.play({
    claude: { turns: [[{ say: "Hello, Grace." }, { until: "seen" }, { say: "What shall we build?" }]] },
  });

  const signUp = await visit(await open.pane("onboarding"));
  await signUp.sees("#authName:focus");
  await signUp.fill("Grace Hopper", "grace@example.com", "a bug in relay 70");
  await signUp.reads("#setupLede", "Your agents are ready.");
  await signUp.sees("#setupContinue:focus");
  await signUp.enter();

  const visitor = await visit(await open.dashboard());
  await visitor.sees("#agentComposerInput:focus");
  const { nudgeAwareRequest } = open.app.backend;
  // The backend is told of the setting once it has started.
  await until(async () => {
    const { data } = await nudgeAwareRequest("GET", "/api/agent-nudge/config", null, 5000);
    return isDeepStrictEqual(data, { enabled: false, popup: true, sound: true });
  }, "notifications to be off, as nobody has asked for them");
  await visitor.type("hello there\n");
  await visitor.reads(CONVERSATION, "Hello, Grace.");
  await visitor.sees(WORKING_LINE);
  stage.release("seen");
  await visitor.reads(CONVERSATION, "What shall we build?");
  await visitor.sees(AT_REST);

  const rows = savedRows(join(home, "Documents", ".tamsel", "default"), await openChatId(visitor));
  assert.deepEqual(rows, ["hello there", "Hello, Grace.", "What shall we build?", "meta"]);
  assert.deepEqual(await visitor.texts("[aria-modal], .toast[data-kind=error]"), []);
  assert.deepEqual(open.app.desktop.records.dialogs, []);
  assert.doesNotMatch(open.computer.log(), /\[(error|fatal|pages)\]/);
});
