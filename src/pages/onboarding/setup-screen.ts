/** "Set up Tamsel": the agents of this computer, with the way to install and sign in to each. Nothing here is required. */
import type { AgentCli, AgentStatus } from "../../common/contract/records/clis.ts";
import { perCli } from "../../common/rules/clis/agent-clis.ts";
import { busy } from "../design/busy.ts";
import { dialog } from "../design/dialog.ts";
import { isSecondClick } from "../design/double-click.ts";
import { h, setText } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import { changedLate } from "../design/late-change.ts";
import { spinnerElement } from "../design/markup.ts";
import { chooseAgent, createAgentRow } from "../shared/clis/agent-row.ts";
import { isLive, watchInstalls } from "../shared/clis/installs.ts";
import { fillLateLogins, isSignedIn } from "../shared/clis/late-logins.ts";
import { openSignInDialog } from "../shared/clis/sign-in-dialog.ts";
import { countLabel } from "../shared/formats.ts";
import { answerOf } from "../shared/main-answers.ts";
import { forThisComputer } from "./rewording.ts";
import "./setup-screen.css";
import { stepDots } from "./step-dots.ts";

const AS_THEY_ARE = "Uses the logins, settings and skills you already have.";

const FULL_ACCESS =
  "Agents have full access: they act without asking. You can change that in Settings > Agents.";

/** `goOn` opens the next screen. If it can't, it answers a sentence for the user. */
export function openSetupScreen(stage: HTMLElement, goOn: () => Promise<string>): void {
  const calls = callsOf(window.zp);
  let agents: AgentStatus[] | undefined;
  /** The newest reading of the agents, while it runs. The answers of older ones are dropped. */
  let reading: Promise<void> | undefined;
  let problem = "";

  const installs = watchInstalls(calls, ([finished]) => (finished ? void installed(finished) : draw()));
  const rows = perCli((cli) => createAgentRow(cli, installs));
  const title = h("h1", { id: "setupTitle", tabindex: -1 }, "Set up Tamsel");
  const lede = h("p", { id: "setupLede", role: "status" });
  const summary = h("div", { class: "agent-setup-row__line" });
  const ready = h("span", { class: "setup-ready" }, iconElement("check", 14), "Ready");
  const note = h(
    "p",
    { class: "setup-note" },
    spinnerElement("sm"),
    forThisComputer("Looking for agents on this Mac…"),
  );
  const list = h(
    "div",
    { id: "setupAgents", role: "group", "aria-label": forThisComputer("Agents found on this Mac") },
    note,
  );
  const tool = (click: (event: MouseEvent) => unknown, ...content: (Node | string)[]) =>
    h("button", { type: "button", class: "t-btn t-btn--sm t-btn--plain", click }, ...content);
  const installAll = tool(() => installs.start(tally().missing), iconElement("download", 14), "Install all");
  const addAccount = tool(
    (event) => chooseAgent(event, signInable(), (cli) => void signIn(cli)),
    iconElement("plus", 14),
    "Add account",
  );
  const refresh = tool(() => reading ?? read(true), "Refresh");
  const tools = h("div", { class: "setup-tools" }, installAll, addAccount, refresh);
  const mainLabel = h("span", { class: "t-btn__label" });
  const main = h(
    "button",
    {
      id: "setupContinue",
      type: "button",
      class: "t-btn t-btn--primary t-btn--lg setup-continue",
      click: pressMain,
    },
    mainLabel,
  );
  const skip = h(
    "button",
    { type: "button", class: "t-btn t-btn--plain t-btn--lg", hidden: true, click: () => leave(skip) },
    h("span", { class: "t-btn__label" }, "Skip for now"),
  );
  const hint = h("p", { class: "setup-hint", role: "status" });
  const head = h(
    "div",
    { class: "agent-setup-row" },
    h("span", { class: "agent-setup-row__mark" }, iconElement("agents")),
    h(
      "div",
      { class: "agent-setup-row__text" },
      h("div", { class: "agent-setup-row__name" }, "Agents"),
      summary,
    ),
    ready,
  );
  const access = h("p", { class: "setup-access" }, FULL_ACCESS);
  // Pressing the button accepts full access, so a screen reader reads that sentence with it.
  main.ariaDescribedByElements = [access];
  const screen = h(
    "section",
    { id: "screen-setup", class: "setup", "aria-labelledby": "setupTitle" },
    stepDots(2, window.zp.dictationSupported ? 3 : 2),
    h("header", {}, title, lede),
    h("div", { class: "t-group" }, head, list, tools),
    access,
    h("footer", {}, h("div", {}, main, skip), hint),
  );

  stage.replaceChildren(screen);
  title.focus();
  // The main button takes the focus only if an agent was found. Then it says "Continue"; without one it may
  // install them.
  void read(false).then(() => document.activeElement === title && tally().ready > 0 && main.focus());

  /** Reads the agents. Resolves when the newest reading is over, which may be a later one. */
  function read(fresh: boolean): Promise<void> {
    const own: Promise<void> = answerOf(window.zp.agentStatus({ fresh })).then((answer) => {
      if (reading !== own) return reading;
      reading = undefined;
      if (answer.ok && !agents) list.replaceChildren(...Object.values(rows).map(({ element }) => element));
      if (answer.ok) {
        fillLateLogins(answer.agents, agents, window.zp.agentLoginStatus, draw);
        agents = answer.agents;
      } else note.replaceChildren(forThisComputer("Tamsel uses the agents on this Mac as they are."));
      return draw();
    });
    reading = own;
    draw();
    return own;
  }

  function signInable(): AgentStatus[] {
    return agents?.filter(({ installed, canLogin }) => installed && canLogin) ?? [];
  }

  async function signIn(cli: AgentCli, login?: { id: string; label: string }): Promise<void> {
    if (await openSignInDialog({ calls, cli, login, isSetup: true })) {
      const listed = agents?.find(({ id }) => id === cli)?.profiles.find(({ id }) => id === login?.id);
      if (listed) listed.loggedIn = true;
      await read(false);
    }
    if (document.activeElement === document.body) main.focus();
  }

  /** After an install, the sign-in dialog for that agent opens by itself. */
  async function installed(cli: AgentCli): Promise<void> {
    await read(true);
    const agent = signInable().find(({ id }) => id === cli);
    if (!agent || (await isSignedIn(agent, window.zp.agentLoginStatus))) return;
    if (screen.isConnected && !dialog.isOpen()) await signIn(cli, agent.profiles[0]);
  }

  function pressMain(event: MouseEvent): void {
    if (isSecondClick(event)) return;
    const { isFirstRun, missing } = tally();
    if (isFirstRun) installs.start(missing);
    else void leave(main);
  }

  async function leave(button: HTMLElement): Promise<void> {
    problem = (await busy(button, goOn).catch(() => "Something went wrong. Try again.")) ?? "";
    draw();
  }

  function tally() {
    const absent = agents?.filter(({ installed }) => !installed).map(({ id }) => id) ?? [];
    const at = (...statuses: string[]) =>
      absent.filter((cli) => statuses.includes(installs.rowOf(cli)?.status ?? ""));
    const checked = reading ? at("installed") : [];
    const [live, failed] = [absent.filter((cli) => isLive(installs.rowOf(cli))), at("failed")];
    const missing = absent.filter(
      (cli) => installs.canInstall(cli) && ![...checked, ...live, ...failed].includes(cli),
    );
    const ready = (agents?.length ?? 0) - absent.length + checked.length;
    const isFirstRun = ready + live.length + failed.length === 0 && missing.length > 0;
    return {
      ready,
      missing,
      isFirstRun,
      live: live.length,
      failed: failed.length,
      installing: at("installing", "checking").length,
    };
  }

  function draw(): void {
    const counts = tally();
    const { isFirstRun, missing, live, failed } = counts;
    for (const agent of agents ?? []) drawRow(agent);
    setText(lede, agents ? ledeFor(counts) : "Tamsel runs the coding agents that you use.");
    setText(summary, isFirstRun ? "Installs for your account only." : summaryOf(counts));
    ready.hidden = counts.ready === 0 || live + failed > 0;
    tools.hidden = !agents && reading !== undefined;
    standOrGo(installAll, !isFirstRun && missing.length > 1);
    standOrGo(addAccount, signInable().some(signedIn));
    refresh.ariaDisabled = String(reading !== undefined);
    setText(
      mainLabel,
      isFirstRun ? `Install all ${missing.length === 1 ? "" : `${missing.length} `}agents` : "Continue",
    );
    // The focus stays on the button that leads on. While the main button offers to install, that is "Skip for
    // now".
    const [wayOn, nextWayOn] = skip.hidden ? [main, skip] : [skip, main];
    const keepsFocus = isFirstRun === skip.hidden && document.activeElement === wayOn;
    standOrGo(skip, isFirstRun);
    if (keepsFocus) nextWayOn.focus();
    const later = isFirstRun ? "You can install agents later in Settings > Agents." : "";
    const meanwhile =
      live > 0 ? "Installs keep going if you continue. You can see them in Settings > Agents." : "";
    setText(hint, problem || later || meanwhile);
    hint.classList.toggle("is-error", problem !== "");
  }

  function drawRow(agent: AgentStatus): void {
    const row = rows[agent.id];
    const login = signedIn(agent);
    const act = () => void signIn(agent.id, agent.profiles[0]);
    if (!agent.installed) row.showMissing(agent, reading !== undefined);
    else if (!login && agent.profiles.some(({ isLate }) => isLate))
      row.show({ line: "Installed. Checking whether you are signed in…" });
    else if (!login)
      row.show({
        line: "Installed. Sign in to use it.",
        button: { label: "Sign in", spoken: `Sign in to ${agent.label}`, act },
      });
    else {
      const end = h("span", { class: "setup-ready" }, iconElement("check", 14), "Signed in");
      row.show({ line: login.account === login.method ? "" : login.account, end });
    }
  }

  function ledeFor({ isFirstRun, live, failed, ready }: ReturnType<typeof tally>): string {
    if (isFirstRun)
      return "Tamsel can install your coding agents for you. Pick the ones you want, or install them all.";
    if (live > 0) return "Installing your agents. You can keep going, installs carry on in the background.";
    if (failed > 0)
      return `${countLabel(failed, "agent")} could not be installed.${ready > 0 ? " The rest are ready." : ""}`;
    return ready > 0 ? "Your agents are ready." : "Install an agent and sign in, then press Refresh.";
  }

  function summaryOf({ ready, installing, live, failed }: ReturnType<typeof tally>): string {
    const parts = [
      ready && `${ready} installed`,
      installing && `${installing} installing`,
      live - installing && `${live - installing} waiting`,
      failed && `${failed} ${failed === 1 ? "needs" : "need"} you`,
    ];
    return parts.filter(Boolean).join(", ") || AS_THEY_ARE;
  }
}

/**
 * Shows or hides a button. Its neighbours then move, so a press that is on its way to one of them is dropped.
 */
function standOrGo(button: HTMLElement, stands: boolean): void {
  if (button.hidden !== stands) return;
  button.hidden = !stands;
  changedLate(button.parentElement!);
}

function signedIn({ profiles }: AgentStatus) {
  return profiles.find(({ loggedIn }) => loggedIn);
}

function callsOf(zp: Window["zp"]) {
  return {
    profileAdd: zp.agentProfileAdd,
    profileRemove: zp.agentProfileRemove,
    authLogin: zp.agentLogin,
    authProviders: zp.agentLoginProviders,
    authInput: zp.agentLoginInput,
    authCancel: zp.agentLoginCancel,
    onAuthOutput: zp.onAgentLoginOutput,
    installState: zp.agentInstallState,
    install: zp.agentInstall,
    installCancel: zp.agentInstallCancel,
    onInstallState: zp.onAgentInstallState,
    openUrl: zp.openUrl,
  };
}
