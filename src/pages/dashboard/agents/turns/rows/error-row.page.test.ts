import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { closing, exchange, said, tool, user } from "../../../../../../test/pages/agents/records.ts";
import { bridge, setTheme } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type {
  ChatMessage,
  ErrorMessage,
  LimitFacts,
} from "../../../../../common/contract/records/chat-message.ts";
import type { AgentStatus, ApprovalLevel } from "../../../../../common/contract/records/clis.ts";
import { GO_ON, GO_ON_WORDS } from "../../../../../common/rules/chats/going-on.ts";
import { send } from "../../composer/composer.fixture.ts";
import { all, ask, atRest, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { showScreensWith } from "../../model/other-screens.ts";
import { plainMessage } from "../../model/sending/composer-message.ts";
import { setApprovalLevel } from "../../model/settings/approval-level.ts";
import { composerSettings } from "../../model/settings/composer-settings.ts";
import { refreshLogins } from "../../model/settings/logins.ts";
import { catalog } from "../../model/settings/model-choices.ts";
import { saveComposerSettings } from "../../model/settings/settings-changes.ts";
import { enqueue } from "../../model/work/chat-work.ts";
import { fenced } from "../drawings/drawings.fixture.ts";

const error = (more: Partial<ErrorMessage>): ErrorMessage => ({
  ...said("As saved"),
  kind: "error",
  ...more,
});
const limit = (more: Partial<LimitFacts>) =>
  error({ limit: { cli: "claude", resetText: "", transient: false, spent: [], ...more } });

const buttons = () => all(".agent-holdup-ways button");
/** A filled button has a star. */
const ways = () =>
  buttons().map((button) => button.textContent + (button.matches(".t-btn--primary") ? "*" : ""));

function allowRewind(): void {
  bridge.answer("chatRewind", ({ chatId, messageId }) => {
    const chat = bridge.chats.get(chatId)!;
    const at = chat.messages.findIndex(({ id }) => id === messageId);
    return { ok: true, dropped: chat.messages.splice(at).length, chat };
  });
}

test("an agent that can't go on says why, and what the user can do", async () => {
  for (const [message, words, offered] of [
    [
      limit({ transient: true }),
      /^Claude Code is busy right now.*or keep going\. Codex can/,
      ["Try again*", "Continue with Codex"],
    ],
    [
      limit({ resetText: "3am", resetsAt: Date.now() + 3_600_000 }),
      /^Keep going with another agentClaude Code resets 3am\. Codex can pick up this chat\. It gets the whole/,
      ["Continue with Codex*"],
    ],
    [
      limit({ resetText: "at 3:00 AM", resetsAt: Date.now() - 1 }),
      /^Claude Code can go onIts usage limit has reset\./,
      ["Try again*", "Continue with Codex"],
    ],
    [
      limit({ spent: ["codex"] }),
      /^Claude Code is out of usage.*sign in to Agy, or/,
      ["Open agent settings"],
    ],
    [
      limit({ cli: "opencode", maker: "harbor", resetText: "3am" }),
      /^Keep going with another agentharbor resets 3am\. Claude Code or Codex can/,
      ["Continue with Claude Code*", "Continue with Codex", "Try again"],
    ],
    [error({ signedOut: "cursor" }), /^Cursor is signed out\./, ["Sign in*", "Try again"]],
    [
      error({ signedOut: "opencode", refusedBy: "harbor" }),
      /^OpenCode is signed out of harbor\./,
      ["Sign in*", "Try again"],
    ],
    [
      error({ text: "Not logged in · Please run /login" }),
      /^Claude Code is signed out/,
      ["Sign in*", "Try again"],
    ],
    [
      error({ crash: { cli: "claude", lastWords: "at main" } }),
      /^Claude Code stopped unexpectedly.*carry on\.at main$/,
      [],
    ],
    [
      error({ text: `${"source ".repeat(9000)}Error: no memory` }),
      /^What it printed before….{570,600}Error: no memory$/,
      [],
    ],
    [error({}), /^As saved$/, []],
  ] as const) {
    await openWith([user("Go"), closing(), message]);
    assert.match(texts(".agent-msg-error, .agent-signed-out")[0]!, words);
    assert.deepEqual(ways(), offered, String(words));
  }

  // The agent's process has taken a server along.
  await openWith([user("Go"), error({ signedOut: "claude" }), closing(), error({ agentsCut: true })]);
  assert.deepEqual(ways(), ["Sign in*", "Try again", "Go on"]);
});

test("a message whose turn failed can be sent again as it stands, from the error and from Edit", async () => {
  const sent = () => bridge.calls("chatSend").map(([{ text }]) => text);
  const rewinds = () => bridge.calls("chatRewind").map(([{ isSentAgain }]) => isSentAgain);
  const failed = async () => {
    await openWith([...exchange("Hello", "Hi."), user("Go"), error({}), closing()]);
    allowRewind();
  };
  await failed();
  assert.deepEqual(ways(), ["Try again"]);
  await assertAccessible("a failed turn");
  await picture("failed-turn");
  await person.click(buttons()[0]!);
  await until(() => sent().join() === "Go");
  assert.deepEqual(rewinds(), [true]);

  const jobRunsOn = { ...said("The agent stopped before the job finished."), phase: "commentary" } as const;
  const report = [user("The job ended", { origin: "job" }), said("It passed.")];
  for (const [since, again] of [
    [[user("And this", { joined: true })], "Go\n\nAnd this"],
    [[jobRunsOn], "Go"],
    [[jobRunsOn, closing(), ...report], GO_ON_WORDS],
    [[jobRunsOn, closing(), ...report, user("Now this", { joined: true }), said("Done.")], undefined],
  ] as const) {
    await openWith([user("Go"), error({}), ...since, closing()]);
    allowRewind();
    if (again) await person.click(buttons()[0]!);
    else assert.deepEqual(ways(), []);
    await until(() => sent()[0] === again);
  }

  await failed();
  await person.click(all('[aria-label="Edit and send again"]')[1]!);
  await person.press("Enter");
  await until(() => sent().length > 0);
  assert.deepEqual(sent(), ["Go"]);
  assert.deepEqual(rewinds(), [true]);

  await failed();
  await person.click(all('[aria-label="Edit and send again"]')[1]!);
  await person.type(" on");
  await person.press("Enter");
  await until(() => sent().length > 0);
  assert.deepEqual([sent(), rewinds()], [["Go on"], [false]]);
});

test("the buttons go once anything follows, and the app's own report is never sent as the user's words", async () => {
  const chatId = await openWith([
    user("The job ended", { origin: "job" }),
    closing(),
    limit({ transient: true }),
  ]);
  assert.deepEqual(ways(), ["Continue with Codex"]);
  await person.click(buttons()[0]!);
  await until(
    () => texts(".agent-holdup-result")[0] === "This chat now uses GPT. Send your message to carry on.",
  );
  assert.equal(bridge.chats.get(chatId)?.coderChoiceId, "codex:gpt");
  assert.deepEqual(bridge.calls("chatRewind"), []);

  const turn = bridge.begin(chatId);
  turn.save(user("Something else"));
  turn.end("Done.");
  await frame();
  assert.deepEqual(ways(), []);
});

test("Continue sends the failed message to the other agent, once, and what waits behind it follows", async () => {
  const chatId = await openWith([user("Go"), closing(), limit({ transient: true })]);
  const careful = { mode: "planner", approvalLevel: "ask" } as const;
  enqueue(chatId, plainMessage("Then the tests", { ...composerSettings(), ...careful }));
  allowRewind();
  const letThrough = bridge.hold("chatRewind");
  const [again, other] = buttons();
  for (const button of [other, other, again]) button?.click();
  letThrough();
  await until(() => bridge.turns.has(chatId));
  const { text, settings } = bridge.turns.get(chatId)!.request!;
  assert.deepEqual(
    [text, settings?.coderChoiceId, bridge.calls("chatRewind").length],
    ["Go", "codex:gpt", 1],
  );
  bridge.turns.get(chatId)?.end("Done.");
  await until(() => bridge.turns.get(chatId)?.request?.text === "Then the tests");
  const { coderChoiceId, mode, approvalLevel } = bridge.turns.get(chatId)!.request!.settings!;
  assert.deepEqual([coderChoiceId, { mode, approvalLevel }], ["codex:gpt", careful]);
  bridge.turns.get(chatId)?.end("Done.");
});

test("Continue takes the model that the user last picked for that agent, not the first in its list", async () => {
  const chatId = await openWith([user("Go"), closing(), limit({ cli: "codex" })]);
  await send("/model");
  await person.type("sonnet");
  await person.press("Enter");
  await frame();
  allowRewind();
  await person.click(buttons()[0]!);
  await until(() => bridge.turns.has(chatId));
  assert.equal(bridge.turns.get(chatId)!.request!.settings?.coderChoiceId, "claude:sonnet");
  bridge.turns.get(chatId)!.end("Done.");
});

test("Try again sends all that the agent had read: what was added as it worked, and a review's findings", async () => {
  const picture = { path: "/tmp/green.png", name: "green.png" };
  const review = {
    ...said("It rounds twice."),
    kind: "review",
    feedback: "Please fix the rounding.",
  } as const;
  const cases: [ChatMessage[], shown: string, read: string][] = [
    [
      [user("Build the page"), user("In this green", { joined: true, attachments: [picture] })],
      "Build the page\n\nIn this green",
      "Build the page\n\n/tmp/green.png\n\nIn this green",
    ],
    [
      [...exchange("Add the tax", "Added."), review, user("Fix the review findings", { suggested: true })],
      "Fix the review findings",
      "Please fix the rounding.",
    ],
    [
      [
        ...exchange("Add the tax", "Added."),
        {
          ...said(`It rounds twice.\n\n${fenced("choices", ["Fix it", "Leave it"])}`),
          kind: "review",
          name: "Ada",
        } as const,
        user("Fix it", { suggested: true }),
      ],
      "Fix it",
      "Fix it.\n\nThis answers the review of your last change by Ada. The review said:\n\nIt rounds twice.",
    ],
  ];
  for (const [messages, shown, read] of cases) {
    const chatId = await openWith([...messages, closing(), limit({ transient: true })]);
    allowRewind();
    await person.click(buttons()[0]!);
    await until(() => bridge.turns.has(chatId));
    const { text, display } = bridge.turns.get(chatId)!.request!;
    assert.deepEqual([display, text], [shown, read]);
    bridge.turns.get(chatId)!.end("Done.");
  }
});

test("once a step was done the chat keeps it, and each button has the agent go on from there", async () => {
  const begun = [...exchange("Hello", "Hi."), user("Send the mails"), tool("Bash", "mail Ada")];
  for (const [why, press, cli, ...since] of [
    [limit({ transient: true }), "Try again", "claude"],
    [limit({}), "Continue with Codex", "codex"],
    [error({ signedOut: "claude" }), "Try again", "claude"],
    [error({ agentsCut: true }), "Go on", "claude"],
    // The answer to a press may meet the same limit. Then that press is taken back, and not what was done before.
    [limit({ transient: true }), "Try again", "claude", user(GO_ON)],
    [limit({ transient: true }), "Try again", "claude", user("The job ended", { origin: "job" })],
  ] as const) {
    const chatId = await openWith([...begun, closing(), ...since, why]);
    allowRewind();
    await person.click(buttons().find(({ textContent }) => textContent === press)!);
    await until(() => bridge.turns.has(chatId));
    const { text, display, settings } = bridge.turns.get(chatId)!.request!;
    assert.deepEqual([display, text], [GO_ON, GO_ON_WORDS]);
    assert.ok(settings?.coderChoiceId?.startsWith(cli));
    const taken = since.flatMap((message) => (message.text === GO_ON ? message.id : []));
    assert.deepEqual(
      bridge.calls("chatRewind").map(([{ messageId }]) => messageId),
      taken,
    );
    bridge.turns.get(chatId)!.end("Done.");
  }
});

test("an agent that broke off in mid-sentence can go on, and nobody is told to send the message again", async () => {
  const now = Date.now();
  const brokeOff = error({ text: "The connection broke off. Send your message again.", at: now });
  const halfSaid = { ...said("First, the"), at: now + 5, writtenAt: now - 5 };
  for (const [rows, words] of [
    [[brokeOff, halfSaid], "The connection broke off."],
    [[brokeOff], brokeOff.text],
  ] as const) {
    await openWith([{ ...user("Go"), at: now - 10 }, ...rows, closing()]);
    assert.deepEqual([texts(".agent-msg-error p"), ways()], [[words], ["Try again"]]);
  }
});

test("the way on from a half answer goes once the chat has gone on", async () => {
  const at = Date.now() - 1000;
  for (const why of [error({ at }), { ...limit({ transient: true }), at }]) {
    const halfSaid = { ...said("First, the"), at: at + 5, writtenAt: at - 5 };
    const chatId = await openWith([{ ...user("Go"), at: at - 10 }, why, halfSaid, closing()]);
    assert.match(ways()[0] ?? "", /^Try again/);
    (await ask(chatId)).end("Done.");
    await atRest();
    assert.deepEqual(ways(), []);
  }
});

test("an agent that has gone, or turns out to be signed out, is not switched to", async () => {
  await openWith([user("Go"), closing(), limit({})]);
  const listed = catalog.choices;
  catalog.choices = listed.filter(({ cli }) => cli !== "codex");
  await person.click(buttons()[0]!);
  await until(() => texts(".agent-holdup-result")[0]?.startsWith("Codex is not available right now."));
  assert.deepEqual(bridge.calls("chatSetModels"), []);

  catalog.choices = listed;
  const codex = { id: "codex", profiles: [{ active: true, loggedIn: false }] } as AgentStatus;
  bridge.answer("authStatus", () => ({ ok: true, agents: [codex] }) as never);
  await refreshLogins();
  await until(() => ways().join() === "Open agent settings");
  assert.match(texts(".agent-msg-error")[0]!, /sign in to Codex, or add/);
});

test("Sign in opens Settings, and there the sign-in of the chat's own login", async () => {
  const steps: unknown[] = [];
  await openWith([user("Go"), closing(), error({ signedOut: "claude" })]);
  saveComposerSettings({ accountId: "work" });
  showScreensWith(async () => {
    steps.push("settings");
    window.tamselAgentSignIn = async (login) => void steps.push(login);
  });
  await person.click(buttons()[0]!);
  await until(() => steps.length === 2);
  assert.deepEqual(steps, ["settings", { cli: "claude", accountId: "work" }]);
});

test("both rows are accessible", async () => {
  for (const message of [limit({ transient: true }), error({ signedOut: "kimi" })]) {
    await person.resize(1440, 600);
    const earlier = [user("Fix the totals"), closing(), limit({ resetText: "3am" })];
    await openWith([...earlier, user("Go"), closing(), message]);
    await assertAccessible("a holdup");
    for (const [theme, width] of [
      ["tamsel", 1440],
      ["light", 720],
    ] as const) {
      setTheme(theme);
      await person.resize(width, 600);
      await picture(`holdup-${message.signedOut ?? "limit"}-${theme}`);
    }
  }
});

test("an agent that can't ask is not offered to a chat that wants it to", async () => {
  const listed = catalog.choices;
  await openWith([user("Go"), closing(), limit({})]);
  catalog.choices = [...listed, { ...listed[0]!, id: "agy:one", cli: "agy" }];
  const offeredAt = async (approvalLevel: ApprovalLevel) => {
    await setApprovalLevel(approvalLevel);
    await frame();
    return ways();
  };
  assert.deepEqual(await offeredAt("full"), ["Continue with Codex*", "Continue with Agy"]);
  assert.deepEqual(await offeredAt("ask"), ["Continue with Codex*"]);
  catalog.choices = listed;
});
