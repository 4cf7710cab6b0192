import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type {
  AgentCli,
  AgentProfile,
  AgentStatus,
  LoginStatus,
} from "../../../common/contract/records/clis.ts";
import { bridge, control, openSettings, seen, texts } from "../../dashboard/settings/settings.fixture.ts";
import { one, timeToSee } from "../../design/page.fixture.ts";
import { agentsWith, installState, login } from "./agent-setup.fixture.ts";

const DIALOG = "#agentLoginModal:not(.is-closing)";
const TWO_AGENTS = {
  claude: [login("Default"), login("Work", { loggedIn: false })],
  opencode: [login("Default", { loggedIn: false })],
};
let agents: AgentStatus[] = [];
const slowAnswer = Promise.withResolvers<{ ok: true; login: LoginStatus }>();

async function open(logins: Parameters<typeof agentsWith>[0] = TWO_AGENTS) {
  agents = agentsWith(logins);
  const frame = await openSettings("agents", {
    prepare() {
      bridge.answer("authStatus", () => ({ ok: true, agents }));
      bridge.answer("loginStatus", () => slowAnswer.promise as never);
      bridge.answer("installState", () => installState());
      bridge.answer("profileAdd", ({ label }) => ({
        ok: true,
        profile: { id: "new", label } as AgentProfile,
      }));
      for (const name of ["authLogin", "authInput", "openUrl"] as const)
        bridge.answer(name, () => ({ ok: true }));
    },
  });
  await settled();
  return frame;
}

const settled = () => until(() => one("#agentLoginsList").ariaBusy === "false");
const reads = (selector: string, text: string) =>
  until(() => texts(selector).some((held) => held.includes(text)), `"${text}" in ${selector}`);
const focusIs = (id: string) => until(() => document.activeElement?.id === id, `the focus in ${id}`);
const tell = (cli: AgentCli, profileId: string, output: object) =>
  bridge.push("onAuthOutput", { cli, profileId, ...output });
const typed = () => bridge.calls("authInput").map(([{ text }]) => text);

async function press(name: string, scope?: string): Promise<void> {
  control(name, scope).focus();
  await person.press("Enter");
}

test("each login says how it stands and offers what fits, and a read that fails keeps the list", async () => {
  const logins = [
    login("Default"),
    login("Out", { loggedIn: false }),
    login("Odd", { loggedIn: null }),
    login("Key", { account: "api_key", method: "api_key" }),
  ];
  await open({ claude: logins });
  const check = {
    model: "m",
    label: "Opus <9>",
    state: "hidden",
    reason: "",
    at: Date.now() - 36 * 3_600_000,
  };
  bridge.push("onModelsChecked", { checks: [check] });
  const shown = () =>
    seen(".agent-login").map((row) =>
      [...row.querySelectorAll(".agent-login__sub, .t-btn")].map((part) => part.textContent).join("|"),
    );
  const wanted = [
    "ada@default.example|Sign out",
    "Not signed in|Sign in|Rename|Remove",
    "Signed in state unknown|Rename|Remove",
    "Signed in with API key|Rename|Remove",
  ];
  assert.deepEqual(shown(), wanted);
  await reads(
    ".agent-model-check",
    "Opus <9> is not in the model list: your Claude Code did not run it (checked 2 days ago).",
  );
  const unsure = {
    ...check,
    state: "checking",
    reason: 'Claude ended in an error: The service is busy\n{"is_error":true}',
    at: Date.now(),
  };
  bridge.push("onModelsChecked", { checks: [unsure] });
  await reads(
    ".agent-model-check",
    "could not tell: Claude ended in an error: The service is busy (just now). Tamsel",
  );
  await assertAccessible("agent logins");
  await picture("agent-logins");

  bridge.answer("authStatus", () => Promise.reject(new Error("No answer")));
  await press("Refresh");
  await reads(".agent-card-note", "This is the list from the last check.");
  assert.deepEqual(shown(), wanted);

  bridge.answer("authStatus", () => ({ ok: true, agents }));
  await press("Sign out");
  await reads(".t-dialog", "Claude Code in Terminal is signed out too");
  await press("Sign out", ".t-dialog");
  await reads(".agent-login__sub", "Claude Code could not sign out. Try again.");
});

test("while the agents are first read, each has its line already, so that what stands below stays about there", async () => {
  const answer = Promise.withResolvers<{ ok: true; agents: AgentStatus[] }>();
  await openSettings("agents", { prepare: () => bridge.answer("authStatus", () => answer.promise) });
  const rows = () => seen("#agentLoginsList .agent-setup-row");
  const before = rows();
  assert.equal(before.length, 8);
  await picture("agent-logins-reading");
  answer.resolve({ ok: true, agents: agentsWith(TWO_AGENTS) });
  await settled();
  assert.deepEqual(rows(), before);
});

test("a login whose CLI is slow is filled in when it has answered", async () => {
  await open({ claude: [login("Default"), login("Slow", { loggedIn: null, isLate: true, account: "" })] });
  await reads("#agentLoginsList", "Checking…");
  slowAnswer.resolve({ ok: true, login: login("Slow") });
  await reads("#agentLoginsList", "ada@slow.example");
});

test("a name that is being typed outlasts a read, and Escape keeps the old one", async () => {
  await open();
  await press("Rename");
  await person.type("Jo");
  bridge.push("onLoginChanged", {});
  await settled();
  assert.equal(control<HTMLInputElement>("Account name").value, "Jo");
  await person.press("Escape");
  assert.deepEqual([texts(".agent-login__name")[1], bridge.calls("profileRename")], ["Work", []]);
  assert.equal(document.activeElement, control("Rename"));
});

test("an install shows its progress in place, explains a failure, and asks for the sign-in only in sight", async () => {
  const frame = await open({});
  await reads(
    ".agent-card-notice",
    "Tamsel works with Claude Code, Codex, Agy, Grok, Muse Code, Kimi Code, OpenCode and Cursor.",
  );
  assert.deepEqual(
    [texts('[data-cli="muse"] .t-btn'), texts('[data-cli="kimi"] .t-btn')],
    [[], ["How to install"]],
  );
  await press("Install Grok");
  assert.deepEqual(bridge.calls("install"), [[{ clis: ["grok"] }]]);
  const failed = {
    status: "failed",
    kind: "blocked",
    detail: "<b>AppLocker</b>",
    command: "curl -fsSL https://maker.example | bash",
  };
  bridge.push(
    "onInstallState",
    installState({
      grok: { status: "installing", p: 0.25, done: "10 MB of 40 MB", step: "" },
      codex: failed,
    }),
  );
  assert.deepEqual(
    [document.activeElement?.ariaLabel, texts(".t-bar-nums")],
    ["Stop installing Grok", ["10 MB of 40 MB25%"]],
  );
  await timeToSee();
  await press("Install by hand");
  assert.deepEqual([document.activeElement?.ariaLabel, texts("pre")], ["Copy command", ["<b>AppLocker</b>"]]);
  await assertAccessible("installs");
  await picture("agent-installs");

  const installed = { status: "installed" };
  agents = agentsWith({
    grok: [login("Default", { loggedIn: false })],
    codex: [login("Default", { loggedIn: false })],
  });
  await frame.showView("settings", "general");
  bridge.push("onInstallState", installState({ grok: installed }));
  await settled();
  assert.deepEqual(seen(DIALOG), []);
  await frame.showView("settings", "agents");
  bridge.push("onInstallState", installState({ grok: installed, codex: installed }));
  await reads(DIALOG, "Sign in to Codex");
});

test("a chat's Sign in opens its own login though the CLI still names it, and never another one", async () => {
  await open();
  await window.tamselAgentSignIn!({ cli: "claude", accountId: "removed" });
  await reads(".agent-card-note", "The Claude Code account this chat used is no longer saved.");
  assert.deepEqual(seen(DIALOG), []);

  await window.tamselAgentSignIn!({ cli: "claude", accountId: "" });
  await reads(".agent-login__sub", "ada@default.example · Sign-in expired");
  await press("Sign in", DIALOG);
  await until(() => bridge.calls("authLogin").length === 1);
  tell("claude", "default", { done: true, loggedIn: true, account: "ada@default.example" });
  await assertAccessible("signed in");
  await picture("agent-signed-in");
  await press("Done", DIALOG);
  await until(() => texts(".agent-login__sub")[0] === "ada@default.example");
  assert.deepEqual([bridge.calls("authCancel"), bridge.calls("profileRemove")], [[], []]);
});

test("a login with the key of one maker doesn't blame it for another's that was refused", async () => {
  await open({ opencode: [login("Default", { account: "harbor" })] });
  assert.deepEqual(texts(".agent-login__sub"), ["harbor"]);
  await window.tamselAgentSignIn!({ cli: "opencode", accountId: "" });
  await until(() => texts(".agent-login__sub").join() === "Sign-in expired");
});

test("a new login is named, follows what its CLI prints, and is not left behind when it never signs in", async () => {
  await open({ claude: [login("Default")] });
  await press("Add account");
  await focusIs("agentLoginName");
  await person.press("Enter");
  await reads("#agentLoginError", "Give this account a name first.");
  await person.type("Work\n");
  await until(() => bridge.calls("authLogin").length === 1);

  tell("codex", "new", { text: "Paste the code from https://other.example" });
  assert.deepEqual(seen("#agentLoginCode"), []);
  const link = "https://sign-in.example/a?long=1";
  tell("claude", "new", {
    text: `\x1b]8;;${link}\x07https://sign-in.exa\r\nmple/a\x1b]8;;\x07\r\nPaste code here > `,
  });
  await focusIs("agentLoginCode");
  await person.type("half-a-code\n");
  tell("claude", "new", { text: "half-a-code\r\nPaste code here > " });
  await reads("#agentLoginError", "That code was not accepted.");
  await press("Open sign-in page");
  await press("Sign-in details");
  assert.deepEqual([bridge.calls("openUrl"), typed()], [[[link]], ["half-a-code"]]);
  assert.match(one(`${DIALOG} pre`).textContent, /Paste code here > \[hidden\]\n/);
  await assertAccessible("a sign-in");
  await picture("agent-sign-in");

  tell("claude", "new", { exited: true, exitCode: 0, text: "" });
  tell("claude", "new", { done: true, loggedIn: false, error: "It stopped." });
  await press("Try again");
  await until(() => bridge.calls("authLogin").length === 2);
  await person.press("Escape");
  await until(() => bridge.calls("profileRemove").length === 1);
  assert.deepEqual([bridge.calls("profileAdd").length, bridge.calls("authCancel").length], [1, 1]);
});

test("a login that is made after its dialog has closed is removed at once", async () => {
  await open({ claude: [login("Default")] });
  const release = bridge.hold("profileAdd");
  await press("Add account");
  await focusIs("agentLoginName");
  await person.type("Work\n");
  await person.press("Escape");
  release();
  await until(() => bridge.calls("profileRemove").length === 1);
  assert.deepEqual(bridge.calls("authLogin"), []);
});

test("OpenCode's questions become a list and a secret field, read from its screen as it is drawn over", async () => {
  await open();
  await press("Sign in", ".agent-card-block:has([data-cli=opencode])");
  await reads("#agentLoginProvider", "Providers could not be loaded");
  bridge.answer("authProviders", () => ({
    ok: true,
    providers: [{ id: "maker", name: "Maker", browser: true, key: true }],
  }));
  await press("Try again");
  await focusIs("agentLoginProvider");
  await person.press("Enter");
  await reads("#agentLoginError", "Choose a provider first.");
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await person.press(key);
  await reads("#agentLoginStatus", "Maker offers browser sign-in or an API key.");
  await person.press("Enter");
  await until(() => bridge.calls("authLogin")[0]?.[0].provider === "maker");

  const print = (text: string) => tell("opencode", "default", { text: text.replaceAll("\n", "\r\n") });
  print(
    "┌  Add credential\n│\n\x1b[36m◆\x1b[39m  Login method\n│  ● Browser\n│  ○ Headless\n│  ○ Manually enter API Key\n└\n",
  );
  await focusIs("agentLoginChoices");
  await picture("agent-sign-in-choice");
  for (const key of ["ArrowDown", "End", "Enter", "Enter"]) await person.press(key);
  print(
    "\x1b[999D\x1b[5A\x1b[J◇  Login method\n│  Manually enter API Key\n│\n◆  Enter your API key\n│  _\n└\n",
  );
  await focusIs("agentLoginCode");
  assert.equal(one<HTMLInputElement>("#agentLoginCode").type, "password");
  await person.type("made-up\n");
  assert.deepEqual(typed(), ["\x1b[B\x1b[B\r", "made-up"]);
});

test("agy's question about the way to sign in is answered with one Enter", async () => {
  await open({ agy: [login("Default", { loggedIn: false })] });
  await press("Sign in");
  await press("Sign in", DIALOG);
  await until(() => bridge.calls("authLogin").length === 1);
  tell("agy", "default", { text: "Terms: https://terms.example\nSelect login method" });
  await press("Sign in with Google");
  tell("agy", "default", { text: "\nEnter this code:\n  AB12-CD34\n" });
  await reads("#agentLoginStatus", "Enter the code AB12-CD34 on the sign-in page.");
  assert.deepEqual([typed(), texts(`${DIALOG} .t-btn`)], [[""], ["Cancel"]]);
});
