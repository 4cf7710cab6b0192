import "./onboarding.css";
import { assertAccessible } from "../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../test/pages/harness.ts";
import type { AgentStatus, InstallState } from "../../common/contract/records/clis.ts";
import { h } from "../design/elements.ts";
import { one, timeToSee } from "../design/page.fixture.ts";
import { agentsWith, installState, login } from "../shared/clis/agent-setup.fixture.ts";
import { forThisComputer } from "./rewording.ts";
import { openSetupScreen } from "./setup-screen.ts";

async function open(agents: AgentStatus[] | null, more = {}) {
  const asked: unknown[] = [];
  let push = (_state: InstallState) => {};
  const zp = {
    agentStatus: async () => (agents ? { ok: true, agents } : Promise.reject(new Error("No answer"))),
    agentInstallState: async () => installState(),
    agentInstall: async (request: unknown) => asked.push(request),
    agentInstallCancel: async (request: unknown) => asked.push(request),
    onAgentInstallState(listener: typeof push) {
      push = listener;
    },
    ...more,
  };
  Object.assign(window, { zp });
  document.body.replaceChildren(h("main"));
  openSetupScreen(one("main"), async () => "The disk is full.");
  await until(() => !one(".setup-tools").hidden);
  return { asked, push };
}

const shown = () =>
  ["#setupLede", ".agent-setup-row__line", "#setupContinue"].map((selector) => one(selector).textContent);

test("with nothing installed the main button installs all that can be, and the screen follows the queue", async () => {
  const { asked, push } = await open(agentsWith({}));
  assert.deepEqual(shown().slice(1), ["Installs for your account only.", "Install all 6 agents"]);
  assert.notEqual(document.activeElement, one("#setupContinue"), "a held Enter must not install anything");
  await assertAccessible("set-up");
  await picture("setup-first-run");
  const all = { clis: ["claude", "codex", "agy", "grok", "opencode", "cursor"] };
  await person.click(one("#setupContinue"), { count: 2 });
  assert.deepEqual(asked, [all]);

  const queued = { status: "queued" };
  push(installState({ claude: { status: "installing", done: "", step: "" }, codex: queued, agy: queued }));
  assert.deepEqual(shown().slice(1), ["1 installing, 2 waiting", "Continue"]);
  await person.click(one('[aria-label="Install Grok"]'));
  push(installState({ grok: queued }));
  one('[aria-label="Stop installing Grok"]').dispatchEvent(new MouseEvent("click", { detail: 2 }));
  assert.deepEqual(asked, [all, { clis: ["grok"] }], "a double click on Install doesn't stop it");
});

test("while the agents are looked for, the way on stays open, and no press of it installs what is then found missing", async () => {
  const state = Promise.withResolvers<InstallState>();
  const { asked } = await open(agentsWith({}), { agentInstallState: () => state.promise });
  const [main, skip] = document.querySelectorAll<HTMLElement>("#screen-setup footer button");
  const isOn = () => one(".setup-hint").textContent === "The disk is full.";
  assert.deepEqual([document.activeElement?.id, shown()[2]], ["setupTitle", "Continue"]);
  await person.click(main!);
  await until(isOn);

  // The press gives the button the focus. What is missing is found before the button is let go.
  const find = () => setTimeout(() => state.resolve(installState()));
  main!.addEventListener("mousedown", find, { once: true });
  await person.click(main!);
  assert.deepEqual(asked, [], "a press that was on its way");
  await until(() => shown()[2] === "Install all 6 agents");
  assert.equal(document.activeElement, skip, "the keyboard stays with the way on");
  await timeToSee();
  main!.focus();
  await person.press("Enter");
  await until(() => asked.length === 1, "who has seen the change can install");
});

test("failures are counted beside what is ready, and a set-up that can't be saved says so", async () => {
  const { push } = await open(
    agentsWith({ claude: [login("Default")], codex: [login("Default", { loggedIn: false })] }),
  );
  const failed = { status: "failed", kind: "network", detail: "", command: "" };
  push(installState({ agy: failed, grok: failed }));
  assert.deepEqual(shown(), [
    "2 agents could not be installed. The rest are ready.",
    "2 installed, 2 need you",
    "Continue",
  ]);
  await assertAccessible("set-up with failures");
  await picture("setup-mixed");
  await person.press("Enter");
  await until(() => one(".setup-hint").textContent === "The disk is full.");
});

test("an agent that hangs is still looked at while the others are ready, and is then filled in", async () => {
  const late = login("Default", { loggedIn: null, isLate: true, account: "" });
  const answer = Promise.withResolvers<object>();
  await open(agentsWith({ claude: [login("Default")], grok: [late] }), {
    agentLoginStatus: () => answer.promise,
  });
  const row = (cli: string) => one(`[data-cli="${cli}"]`).textContent;
  assert.match(row("claude"), /Signed in/);
  assert.match(row("grok"), /Checking whether you are signed in/);
  await assertAccessible("set-up with a slow agent");
  answer.resolve({ ok: true, login: login("Default", { loggedIn: false }) });
  await until(() => row("grok").includes("Sign in to use it"));
});

test("a list that can't be read alarms nobody, and the way on stays open", async () => {
  await open(null);
  assert.deepEqual(
    [one("#setupAgents").textContent, shown()[2]],
    [forThisComputer("Tamsel uses the agents on this Mac as they are."), "Continue"],
  );
});

test("in a small window with large text every agent can be reached with the mouse", async () => {
  await person.resize(370, 260);
  await open(agentsWith({}));
  const hidden = [...document.querySelectorAll<HTMLElement>("#screen-setup button")]
    .filter((button) => button.checkVisibility())
    .filter((button) => {
      button.scrollIntoView({ block: "center" });
      const { x, y, width, height } = button.getBoundingClientRect();
      return !button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  await picture("setup-large-text");
  await person.resize(1000, 700);
  assert.deepEqual(
    hidden.map((button) => button.textContent),
    [],
  );
});
