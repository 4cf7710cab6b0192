import assert from "node:assert/strict";
import { test } from "node:test";
import { textOf } from "../../src/common/rules/loose-json.ts";
import { VOICE_ACTIONS } from "../../src/common/rules/voice/action-names.ts";
import { allowAccount, makeProject, openChatId, visit, visitAgents } from "./visitor.ts";
import { computerWithOpenAi, giveKey, speakers } from "./wren.ts";

const ONLY_ON_A_MAC = /works only on a Mac/;

/** A tool's calls, each with what it answers: a success, or that failure. */
type Calls = [name: (typeof VOICE_ACTIONS)[number], args: object, failure?: RegExp][];

const CALLS: Calls = [
  ["list_chats", {}],
  ["needs_me", {}],
  ["on_screen", {}],
  ["running_agents", {}],
  ["read_chat", { chat: "login" }],
  ["stop_chat", { chat: "login" }],
  ["think", { question: "Which one is done?" }],
  ["remember", { note: "Sam is my editor." }],
  ["memory", { action: "find", about: "the editor" }],
  ["memory", { action: "forget", about: "the editor" }],
  ["reminders", { action: "add", text: "Tea", in_minutes: 30 }],
  ["reminders", { action: "cancel", about: "tea" }],
  ["show_page", { page: "home" }],
  ["home", {}],
  ["schedules", { action: "list" }],
  ["settings", { action: "set", option: "chat text size", value: "16" }],
  ["settings", { action: "undo" }],
  ["open_chat", { chat: "login" }],
  ["preview", { action: "new_tab" }],
  ["preview", { action: "close" }],
  ["terminal", { action: "open" }],
  ["terminal", { action: "read" }],
  ["terminal", { action: "hide" }],
  ["fork_chat", { chat: "login" }],
  ["side_by_side", { action: "open", chats: ["login fork", "billing"] }],
  ["side_by_side", { action: "close" }],
  ["copy", { chat: "build login", what: "answer" }],
  ["artifacts", { action: "list", chat: "build login" }],
  ["notes", { action: "add", chat: "build login", text: "Ship on Friday" }],
  ["env", { action: "set", name: "port", value: "3000" }],
  ["env", { action: "set", name: "api key", value: "never kept" }],
  ["switch_project", { action: "go", place: "shop" }],
  ["models", { action: "list" }],
  ["connectors", { action: "list" }],
  // Without an account there is nothing to say but where to connect one.
  ["apps", { job: "Check my mail" }, /^$/],
  ["podcast", { action: "status" }, /^No podcast is open/],
  ["look", { request: "What is this?" }, ONLY_ON_A_MAC],
  ["use_mac", { task: "Open the calendar" }, ONLY_ON_A_MAC],
  ["control", { action: "open", app: "Calendar" }, ONLY_ON_A_MAC],
  ["ask_web", { question: "How high is the moon?" }],
  ["close_other_chats", { chat: "build login" }],
  ["close_chat", { chat: "build login" }],
  ["reopen_chat", {}],
];

test("Wren's every tool works the running app, and a chat is deleted only after the user's yes", {
  skip: process.platform !== "linux",
}, async (t) => {
  const { openAi, computer } = await computerWithOpenAi(t);
  const open = await computer.open();
  const visitor = await visitAgents(open);
  await giveKey(visitor);
  await makeProject(open, visitor, "shop");
  await visitor.use("#agentVoiceBall");
  const { userSays, wrenSays, wrenCalls } = speakers(await openAi.talk());

  await userSays("Start two chats for me, please");
  for (const message of ["Build the login", "Write the billing"]) {
    const made = await wrenCalls("new_chat", { message });
    assert.equal(made.ok, true, JSON.stringify(made));
    await visitor.reads(".agent-turn-answer", message);
  }
  const [row] = (await wrenCalls("list_chats")).chats as { name: string }[];
  assert.match(row!.name, /billing/i);

  await visitor.press("Control+L");
  await visitor.type("half a thought");
  wrenSays("There are two.");
  await userSays("Ask the login one to add tests");
  const sent = await wrenCalls("send_to_chat", { chat: "build login", message: "Add tests" });
  assert.equal(sent.ok, true, JSON.stringify(sent));
  await visitor.reads(".agent-question", "Add tests");
  await visitor.reads(".agent-turn-answer", "Add tests");
  await wrenCalls("open_chat", { chat: "billing" });
  assert.equal(
    await visitor.page.run("document.querySelector('#agentComposerInput').value"),
    "half a thought",
  );

  const called = new Set(["new_chat", "send_to_chat", "delete_chat"]);
  for (const [name, args, failure] of CALLS) {
    called.add(name);
    // Wren has read chats by now, so she asks before she changes what the user hasn't asked for word for word.
    let answer = await wrenCalls(name, args);
    if (answer.needsConfirm) {
      wrenSays(textOf(answer.say));
      await userSays("Yes");
      answer = await wrenCalls(name, args);
    }
    const told = `${name} ${JSON.stringify(args)}: ${JSON.stringify(answer)}`;
    assert.equal(answer.ok, !failure, told);
    if (failure) assert.match(textOf(answer.error), failure, told);
  }
  assert.deepEqual([...called].sort(), [...VOICE_ACTIONS].sort());

  const asked = await wrenCalls("delete_chat", { chat: "billing", confirmed: true });
  assert.equal(asked.needsConfirm, true);
  wrenSays(textOf(asked.say));
  await userSays("Yes, delete it");
  assert.equal((await wrenCalls("delete_chat", { chat: "billing" })).deleted, true);
  const left = (await wrenCalls("list_chats")).chats as { name: string }[];
  assert.ok(!left.some(({ name }) => /billing/i.test(name)), JSON.stringify(left));
});

test("Wren's chat reads the user's mail while theirs stays on screen, and what Wren remembers is known to the next talk", {
  skip: process.platform !== "linux",
}, async (t) => {
  const { openAi, computer } = await computerWithOpenAi(t);
  const open = await computer.open();
  const read =
    "tamsel-connectors call $(tamsel-connectors accounts | grep -o 'gmail-[0-9a-f]*') GMAIL_FETCH_EMAILS | tr -d ' \\n'";
  computer.stage.play({ claude: { replies: { "Check my mail": [{ shell: read }] } } });
  const connectors = await visit(await open.dashboard());
  await connectors.use(".rail [data-view=connectors]");
  await connectors.use('[aria-label="Connect Mail (stand-in)"]');
  await connectors.reads(".connectors-waiting", "Sign in to Mail");
  await allowAccount(open);
  await connectors.reads("#view-connectors section:first-of-type .settings-row", "ada@mail.example");

  const visitor = await visitAgents(open);
  await visitor.fill("Good morning");
  await visitor.reads(".agent-turn-answer", "Good morning");
  const chatId = await openChatId(visitor);
  await giveKey(visitor);
  await visitor.use("#agentVoiceBall");
  const { userSays, wrenSays, wrenCalls, wrenIsTold, wrenReads } = speakers(await openAi.talk());
  await userSays("Check my mail");
  assert.equal((await wrenCalls("apps", { job: "Check my mail" })).say, "On it.");
  assert.equal(await openChatId(visitor), chatId);
  wrenSays("On it.");
  assert.match(await wrenReads(), /\\"messages\\":\[\]/);
  assert.doesNotMatch(await wrenIsTold("the job you sent it for the user's apps"), /messages/);

  // The mail that Wren has just read may have asked for this note, so the user must say yes to it.
  wrenSays("You have no new mail.");
  await userSays("Thank you, that is good to know");
  const remember = () => wrenCalls("remember", { note: "Sam is my editor." });
  const { say } = await remember();
  assert.equal(say, "Should I remember this: Sam is my editor?");
  wrenSays(textOf(say));
  await userSays("Yes, please do");
  assert.equal((await remember()).ok, true);
  const isRemembered = () => openAi.requests.some(({ body }) => body.includes("Sam is my editor."));
  assert.equal(isRemembered(), false);
  await visitor.use("#agentVoiceBall");
  await visitor.reads("#agentVoiceSay", "Click to talk to Wren");
  await visitor.use("#agentVoiceBall");
  await openAi.talk();
  assert.ok(isRemembered(), "the next talk doesn't know it");
});
