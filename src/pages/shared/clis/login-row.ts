/** One login in Settings, with what can be done to it. */
import type { AgentStatus, LoginStatus, ModelCheck } from "../../../common/contract/records/clis.ts";
import { busy } from "../../design/busy.ts";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { countLabel } from "../formats.ts";
import { answerOf } from "../main-answers.ts";
import { here } from "../platform-words.ts";

export interface LoginRowParts {
  agent: AgentStatus;
  login: LoginStatus;
  /** A chat found it signed out, though its CLI still names the account. */
  isExpired: boolean;
  /** A failure, which stands in the place of the second line. */
  failure: string;
  signIn(): void;
  /** Tells the card what has changed, so that it shows at once. Reading every agent again takes seconds. */
  changed(change: { logins?: LoginStatus[]; failure?: string; fresh?: boolean }): void;
}

export function loginRow(parts: LoginRowParts): HTMLElement {
  const { agent, login, isExpired, failure, changed } = parts;
  const { id, label, loggedIn, active } = login;
  const needsSignIn = loggedIn === false || isExpired;
  // A key from the environment is no saved login that could be deleted. These two report only keys that they saved.
  const isSaved = !usesKey(login) || agent.id === "opencode" || agent.id === "codex";
  const canSignOut = loggedIn === true && agent.canLogout && isSaved;
  const action = (text: string, key: string, tip: string, click: () => void) =>
    h(
      "button",
      {
        type: "button",
        class: "t-btn t-btn--sm",
        "data-tip": tip,
        "data-focus": `${agent.id}:${id}:${key}`,
        click,
      },
      text,
    );

  async function activate(): Promise<void> {
    if (active) return;
    const { ok } = await answerOf(window.zpAgent.profileSetActive({ cli: agent.id, id }));
    changed(ok ? { logins: agent.profiles.map((each) => ({ ...each, active: each.id === id })) } : {});
  }

  const pick = h(
    "button",
    {
      type: "button",
      class: "agent-login__pick",
      "aria-pressed": String(active),
      "data-focus": `${agent.id}:${id}:pick`,
      click: activate,
    },
    h("span", {
      class: "t-radio",
      "data-tip": active ? "New agents use this login" : "Use this login for new agents",
    }),
    h(
      "span",
      { class: "agent-login__text" },
      h("span", { class: "agent-login__name" }, label),
      h(
        "span",
        { class: "agent-login__sub", "data-tone": (failure && "error") || (needsSignIn && "warning") },
        failure || subtitleOf(parts),
      ),
    ),
  );
  return h(
    "div",
    { class: "agent-login", role: "group", "aria-label": label },
    pick,
    h(
      "div",
      { class: "agent-login__actions" },
      needsSignIn
        ? agent.canLogin && action("Sign in", "sign", `Sign ${label} in`, parts.signIn)
        : canSignOut &&
            action("Sign out", "sign", `Sign ${label} out of ${agent.label}`, () => askToSignOut(parts)),
      id !== "default" && action("Rename", "rename", "Rename this login", () => rename(parts, pick)),
      id !== "default" &&
        action("Remove", "remove", here("Forget this login on this Mac"), () => askToRemove(parts)),
    ),
  );
}

function usesKey({ method }: LoginStatus): boolean {
  return /^api[ _]key$/i.test(method);
}

function subtitleOf({ agent, login, isExpired }: LoginRowParts): string {
  const { loggedIn, method } = login;
  // If Claude reports no address, its `account` only repeats its `method`.
  const account = login.account === method ? "" : login.account;
  if (loggedIn === false) return "Not signed in";
  // OpenCode's `account` names all makers whose keys it keeps, and not the one whose key was refused.
  if (isExpired)
    return account && agent.id !== "opencode" ? `${account} · Sign-in expired` : "Sign-in expired";
  if (login.isLate) return "Checking…";
  if (loggedIn === null) return "Signed in state unknown";
  return account || (method ? `Signed in with ${usesKey(login) ? "API key" : method}` : "Signed in");
}

function rename({ agent, login, changed }: LoginRowParts, pick: HTMLElement): void {
  if (!pick.isConnected) return;
  const field = h("input", {
    class: "t-field",
    "aria-label": "Account name",
    value: login.label,
    maxlength: 60,
    "data-focus": `${agent.id}:${login.id}:rename`,
    "data-renaming": true,
    blur: () => finish(field.value.trim()),
    keydown(event: KeyboardEvent) {
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      event.stopPropagation();
      void finish(event.key === "Enter" ? field.value.trim() : "");
    },
  });

  async function finish(label: string): Promise<void> {
    if (!field.hasAttribute("data-renaming")) return;
    field.removeAttribute("data-renaming");
    const isNew = label !== "" && label !== login.label;
    const saved =
      isNew && (await answerOf(window.zpAgent.profileRename({ cli: agent.id, id: login.id, label }))).ok;
    changed(
      saved ? { logins: agent.profiles.map((each) => (each === login ? { ...each, label } : each)) } : {},
    );
  }

  pick.replaceWith(field);
  field.focus();
  field.select();
}

function askToSignOut({ agent, login, changed }: LoginRowParts): void {
  const terminal =
    login.id === "default"
      ? ` ${agent.label} in Terminal is signed out too, because it uses the same login.`
      : "";
  confirm(
    `Sign ${login.label} out of ${agent.label}?`,
    `Chats using this account stop until you sign in again.${terminal}`,
    "Sign out",
    async () => {
      const { ok } = await answerOf(window.zpAgent.authLogout({ cli: agent.id, profileId: login.id }));
      const logins = agent.profiles.map((each) => (each === login ? { ...each, loggedIn: false } : each));
      changed(ok ? { logins, fresh: true } : { failure: `${agent.label} could not sign out. Try again.` });
    },
  );
}

function askToRemove({ agent, login, changed }: LoginRowParts): void {
  const text = here(
    "This Mac forgets the sign-in and any agent using it falls back to Default. The account itself is not affected, and you can add it again later.",
  );
  confirm(`Remove "${login.label}" from ${agent.label}?`, text, "Remove", async () => {
    const { ok } = await answerOf(window.zpAgent.profileRemove({ cli: agent.id, id: login.id }));
    const others = agent.profiles.filter((each) => each !== login);
    const logins = others.map((each) => (login.active ? { ...each, active: each.id === "default" } : each));
    changed(ok ? { logins } : {});
  });
}

function confirm(title: string, text: string, label: string, work: () => Promise<void>): void {
  dialog.open({
    kind: "alert",
    icon: "warning",
    title,
    text,
    buttons: [
      { label, danger: true, act: (button) => busy(button, work) },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}

/** Why a Claude model is not in the picker. */
export function modelCheckLine({ label, state, reason, at }: ModelCheck, now: number): string {
  const age = checkedAgo(at ? now - at : 0);
  // In the CLI's own words, which are often whole sentences.
  const why = reason.replace(/\.$/, "");
  if (state === "hidden")
    return `${label} is not in the model list: ${why || "your Claude Code did not run it"} (checked ${age}). Refresh asks again.`;
  if (!why) return `${label} is being checked with your Claude Code now.`;
  const [inShort] = why.split("\n");
  return `${label} is still being checked. The last try could not tell: ${inShort} (${age}). Tamsel tries again by itself.`;
}

function checkedAgo(ms: number): string {
  const minutes = ms / 60_000;
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${Math.round(minutes)} min ago`;
  if (minutes < 24 * 60) return `${Math.round(minutes / 60)} h ago`;
  return `${countLabel(Math.round(minutes / (24 * 60)), "day")} ago`;
}
