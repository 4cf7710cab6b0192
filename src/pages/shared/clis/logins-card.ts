/** Settings > Agents > Agent logins: every agent with its logins, or with the way to install it. */
import type { AgentCli, AgentStatus, LoginStatus } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, perCli } from "../../../common/rules/clis/agent-clis.ts";
import { isEnabled } from "../../../common/rules/clis/agent-model-prefs.ts";
import { dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { keepingFocus } from "../../design/focus-stops.ts";
import { answerOf } from "../main-answers.ts";
import type { CreateCard } from "../settings-card.ts";
import { rowButton } from "../settings-rows.ts";
import { chooseAgent, createAgentRow } from "./agent-row.ts";
import { groupWithTools, PREFS_CHANGED, readPrefs } from "./card-parts.ts";
import { watchInstalls } from "./installs.ts";
import { fillLateLogins, isSignedIn } from "./late-logins.ts";
import { loginRow, modelCheckLine } from "./login-row.ts";
import { openSignInDialog } from "./sign-in-dialog.ts";

export const agentLogins: CreateCard = (dashboard) => {
  const { zpAgent } = window;
  /** As last read. They stay on the screen during the next reading, and when it fails. */
  let agents: AgentStatus[] | undefined;
  /** The newest reading of the agents, while it runs. The answers of older ones are dropped. */
  let reading: Promise<void> | undefined;
  let isShown = false;
  let note = "";
  /** The logins that a chat found signed out, and the failures to show. Both have the keys of `keyOf`. */
  const expired = new Set<string>();
  const failures = new Map<string, string>();

  const installs = watchInstalls(zpAgent, (finished) =>
    finished.length > 0 ? void installed(finished[0]!) : drawHeads(),
  );
  const blocks = perCli((cli) => {
    const head = createAgentRow(cli, installs);
    head.show({});
    const logins = h("div", { class: "agent-logins" });
    return {
      head,
      logins,
      element: h("div", { class: "agent-card-block", hidden: true }, head.element, logins),
    };
  });
  const notice = h("div", { class: "agent-card-block agent-card-notice" });
  const noteLine = h("p", { class: "agent-card-note", role: "status" });
  const list = h(
    "div",
    { id: "agentLoginsList" },
    notice,
    ...Object.values(blocks).map(({ element }) => element),
    noteLine,
  );
  const add = h(
    "button",
    { id: "agentLoginsAdd", type: "button", class: "t-btn t-btn--sm", click: addAccount },
    "Add account",
  );
  const refresh = rowButton("Refresh", () => reading ?? read({ fresh: true }));
  refresh.id = "agentLoginsRefresh";

  const enabled = () => (agents ?? []).filter(({ id }) => isEnabled(readPrefs(), id));
  const signInable = () => enabled().filter(({ installed, canLogin }) => installed && canLogin);

  /** Reads the agents. Resolves when the newest reading is over, which may be a later one. */
  function read({ fresh = false } = {}): Promise<void> {
    const own: Promise<void> = answerOf(zpAgent.authStatus({ fresh })).then((answer) => {
      if (fresh) window.dispatchEvent(new Event("tamsel:agents-rechecked"));
      if (reading !== own) return reading;
      reading = undefined;
      if (answer.ok) {
        fillLateLogins(answer.agents, agents, zpAgent.loginStatus, () => {
          tell();
          draw();
        });
        agents = answer.agents;
        tell();
      } else if (agents) note = "Could not check the agents again. This is the list from the last check.";
      else note = "Could not check which agents are signed in. Press Refresh to try again.";
      return draw();
    });
    reading = own;
    note = "";
    draw();
    return own;
  }

  /** Tells the composer, which names the logins too. */
  function tell(): void {
    window.dispatchEvent(new CustomEvent("tamsel:agent-logins", { detail: { agents } }));
  }

  function addAccount(event: MouseEvent): void {
    chooseAgent(event, signInable(), (cli) => void signIn(cli));
  }

  async function signIn(cli: AgentCli, login?: LoginStatus): Promise<void> {
    const hasSignedIn = await openSignInDialog({ calls: zpAgent, cli, login });
    if (hasSignedIn && login) {
      expired.delete(keyOf(cli, login));
      const listed = agents?.find(({ id }) => id === cli)?.profiles.find(({ id }) => id === login.id);
      if (listed) listed.loggedIn = true;
    }
    // The control that opened the dialog may have been drawn anew meanwhile.
    if (document.activeElement === document.body) refresh.focus({ preventScroll: true });
    await read();
  }

  /** After an install, the sign-in dialog opens by itself if the card is on the screen. */
  async function installed(cli: AgentCli): Promise<void> {
    await read({ fresh: true });
    const agent = signInable().find(({ id }) => id === cli);
    if (!agent || (await isSignedIn(agent, zpAgent.loginStatus))) return;
    if (isShown && !dialog.isOpen()) await signIn(cli, agent.profiles[0]);
  }

  /** Called when a chat's agent has said that its login is gone. */
  async function signInAgain({ cli, accountId }: { cli: AgentCli; accountId?: string }): Promise<void> {
    if (!isEnabled(readPrefs(), cli)) return dashboard.showView("settings", "models");
    await (reading ?? read());
    const agent = signInable().find(({ id }) => id === cli);
    const login = agent?.profiles.find(({ id, active }) => (accountId ? id === accountId : active));
    if (login) expired.add(keyOf(cli, login));
    // The login that the chat used is no longer saved. Another one is never signed in in its place.
    else if (agent)
      note = `The ${agent.label} account this chat used is no longer saved. Add it again with Add account, then choose it in the chat.`;
    draw();
    if (login && isShown && !dialog.isOpen()) void signIn(cli, login);
  }

  function draw(): void {
    const shown = enabled();
    setText(refresh, reading ? "Refreshing…" : "Refresh");
    refresh.ariaDisabled = String(reading !== undefined);
    list.ariaBusy = String(reading !== undefined);
    add.hidden = signInable().length === 0;
    setText(noteLine, note);
    keepingFocus(list, () => {
      notice.replaceChildren(...noticeFor(shown));
      for (const [cli, { element, logins }] of Object.entries(blocks)) {
        const agent = shown.find(({ id }) => id === cli);
        // Until the first reading is there, each agent has its line, or what stands below would jump away.
        element.hidden = agents ? !agent : !isEnabled(readPrefs(), cli);
        if (agent && !logins.querySelector("[data-renaming]")) logins.replaceChildren(...loginsOf(agent));
      }
    });
    drawHeads();
  }

  function drawHeads(): void {
    for (const agent of enabled()) {
      const { head } = blocks[agent.id];
      if (agent.installed) head.show({});
      else head.showMissing(agent, reading !== undefined);
    }
  }

  function noticeFor(shown: AgentStatus[]): Node[] {
    if (!agents) return reading ? [h("p", {}, "Checking which agents are signed in…")] : [];
    if (shown.length === 0) {
      const open = rowButton(
        "Open model settings",
        () => dashboard.showView("settings", "models"),
        "t-btn--link",
      );
      return [h("p", {}, "All agent types are disabled. Enable an agent type in Settings > Models."), open];
    }
    if (shown.some(({ installed }) => installed)) return [];
    const names = new Intl.ListFormat("en-GB").format(shown.map(({ label }) => label));
    const how = installs.isSupported()
      ? "Install one below. Tamsel asks you to sign in when it is ready."
      : "Install one and sign in to it in Terminal, then press Refresh.";
    return [
      h("strong", {}, "No coding agent is installed yet."),
      h("p", {}, `Tamsel works with ${names}. ${how}`),
    ];
  }

  function loginsOf(agent: AgentStatus): HTMLElement[] {
    if (!agent.installed) return [];
    const rows = agent.profiles.map((login) =>
      loginRow({
        agent,
        login,
        isExpired: expired.has(keyOf(agent.id, login)),
        failure: failures.get(keyOf(agent.id, login)) ?? "",
        signIn: () => void signIn(agent.id, login),
        changed({ logins, failure, fresh }) {
          failures.clear();
          if (failure) failures.set(keyOf(agent.id, login), failure);
          if (logins)
            agents = agents?.map((each) => (each.id === agent.id ? { ...each, profiles: logins } : each));
          void read({ fresh });
        },
      }),
    );
    const checks = (agent.modelChecks ?? []).map((check) =>
      h("p", { class: "agent-model-check" }, modelCheckLine(check, Date.now())),
    );
    return [...rows, ...checks];
  }

  window.tamselAgentSignIn = signInAgain;
  window.addEventListener(PREFS_CHANGED, draw);
  zpAgent.onLoginChanged(() => isShown && read());
  zpAgent.onModelsChecked(({ checks }) => {
    agents = agents?.map((agent) => (agent.id === "claude" ? { ...agent, modelChecks: checks } : agent));
    draw();
  });
  draw();

  const head = {
    title: "Agent logins",
    words: `install sign in sign out account ${AGENT_CLIS.join(" ")}`,
    intro:
      "Add more than one account per agent and pick which one it runs as. Tamsel never sees your password.",
  };
  return {
    element: groupWithTools(head, [add, refresh], list),
    show() {
      isShown = true;
      failures.clear();
      if (!reading) void read();
    },
    hide() {
      isShown = false;
    },
  };
};

function keyOf(cli: AgentCli, login: LoginStatus): string {
  return `${cli}:${login.id}`;
}
