/**
 * The variables that agents get, one scope at a time. A secret's value reaches the page only when it is asked for, and
 * is forgotten with the panel.
 */

import type { Variables } from "../../../../common/contract/clis.ts";
import type { EnvScope, EnvVariable } from "../../../../common/contract/records/clis.ts";
import { isSecondClick } from "../../../design/double-click.ts";
import { h, setText } from "../../../design/elements.ts";
import { segmented } from "../../../design/segmented.ts";
import { countLabel } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { chatWorktreeId } from "../model/chats/listed-chats.ts";
import { forgetPromptsWithSecrets } from "../model/chats/prompt-history.ts";
import { activeChat, activeSpace } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import { findWorktree } from "../model/projects/project-tree.ts";
import { state } from "../model/state.ts";
import { panelButton, panelHead, panelNote, repaint } from "./panel-parts.ts";
import { openSidePanel } from "./side-panel.ts";

const MASK = "••••••••";

interface Scope {
  value: "project" | "worktree" | "chat";
  label: string;
  tip: string;
  whenEmpty: string;
  /** Null for the chat's scope while no chat is open. */
  payload: EnvScope | null;
}

/** What is shown of one scope. An answer for a list that was left changes nothing on screen. */
interface List {
  scope: Scope;
  payload: EnvScope;
  vars?: EnvVariable[];
  revealed: Map<string, string>;
  /** The name whose removal waits for its second click. */
  confirming: string;
}

/** The open panel, for code that changes variables elsewhere. */
const opened = ownState(() => ({ readAgain: () => {} }));

export function refreshEnvPanel(): void {
  opened.readAgain();
}

/** The closest scope that chats share, of the place on screen. */
export function sharedScope(): Scope | null {
  return activeSpace()?.path ? scopesOnScreen().at(-2)! : null;
}

/** With a name, only the value is left to type. */
export function openEnvPanel(anchor: HTMLElement, name = ""): void {
  const scopes = scopesOnScreen();
  const tabs = h("div", { class: "t-seg--sm", "aria-label": "Who gets the variables" });
  const rows = h("div", { class: "agent-env-list" });
  const nameField = field("NAME", "Variable name");
  const valueField = field("value", "Variable value");
  const error = h("p", { id: "agentEnvError", class: "is-error", role: "alert", hidden: true });
  const content = h(
    "div",
    { id: "agentEnvPop" },
    panelHead("Environment variables", tabs),
    rows,
    h("form", { submit: add }, nameField, valueField, h("button", { class: "t-btn t-btn--sm" }, "Add")),
    error,
    h("div", { class: "agent-side-foot" }, panelButton("Load from .env file…", importFile, "t-btn--plain")),
  );
  const closed = openSidePanel({ anchor, label: "Environment variables", className: "agent-env", content });
  let list: List;
  let isBusy = false;

  const first = sharedScope()!;
  const choice = segmented(tabs, { options: scopes, value: first.value, onChange: choose });
  for (const [at, button] of [...tabs.querySelectorAll("button")].entries()) {
    button.title = scopes[at]!.tip;
    button.disabled = !scopes[at]!.payload;
  }
  choose(first.value);
  nameField.value = name;
  (name ? valueField : nameField).focus();
  opened.readAgain = () => void (closed.aborted || choose(list.scope.value));

  function choose(value: Scope["value"]): void {
    const scope = scopes.find((one) => one.value === value)!;
    if (!scope.payload) choice.set(list.scope.value, true);
    else {
      list = { scope, payload: scope.payload, revealed: new Map(), confirming: "" };
      draw();
      void take(window.zpAgent.envList(list.payload), "Could not read the variables.");
    }
  }

  /** Shows the list that a call answers with, or why there is none. `changed` is masked again. */
  async function take(call: Promise<Variables>, failure: string, changed = ""): Promise<boolean> {
    const asked = list;
    const answer = await answerOf(call);
    if (answer.ok && changed) void forgetPromptsWithSecrets();
    if (closed.aborted || asked !== list) return false;
    showError(answer.ok ? "" : answer.error || failure);
    if (answer.ok) list.vars = answer.vars;
    list.revealed.delete(changed);
    draw();
    return answer.ok;
  }

  function showError(text: string): void {
    setText(error, text);
    error.hidden = !text;
  }

  function draw(): void {
    const { vars, scope } = list;
    repaint(rows, vars?.length === 0 ? [panelNote(scope.whenEmpty)] : (vars ?? []).map(envRow));
  }

  function envRow({ name, secret, value }: EnvVariable): HTMLElement {
    const shown = secret ? list.revealed.get(name) : value;
    const reveal = shown === undefined ? "Show" : "Hide";
    const flip = () => window.zpAgent.envSetSecret({ ...list.payload, name, secret: !secret });
    const flagTip = secret
      ? "Secret: masked here and in the chat. Click to show it as plain text."
      : "Plain: shown as it is. Click to treat it as a secret.";
    const isAsked = list.confirming === name;
    const removeTip = isAsked ? "Click again to remove it" : `Remove ${name}`;
    const cross = action(
      isAsked ? "Sure?" : "×",
      removeTip,
      (event) => remove(name, event),
      isAsked && "is-error",
    );
    if (isAsked) cross.ariaDescription = removeTip;
    else cross.ariaLabel = removeTip;
    return h(
      "div",
      { class: "agent-env-row", role: "group", "aria-label": name },
      h("code", { title: name }, name),
      h("code", { title: shown }, shown ?? MASK),
      h(
        "span",
        {},
        secret && action(reveal, `${reveal} the value`, () => toggleReveal(name)),
        action(
          secret ? "Secret" : "Plain",
          flagTip,
          () => take(flip(), "Could not change that.", name),
          secret && "is-secret",
        ),
        cross,
      ),
    );
  }

  async function toggleReveal(name: string): Promise<void> {
    const { revealed, payload } = list;
    if (!revealed.delete(name)) {
      const answer = await answerOf(window.zpAgent.envReveal({ ...payload, name }));
      if (answer.ok) revealed.set(name, answer.value);
      else showError(answer.error || "Could not read that value.");
    }
    if (!closed.aborted) draw();
  }

  function remove(name: string, event: MouseEvent): void {
    const isSure = list.confirming === name;
    // Nobody has read the question in the middle of a double click, and a secret can't be brought back.
    if (isSure && isSecondClick(event)) return;
    list.confirming = isSure ? "" : name;
    if (isSure)
      void take(window.zpAgent.envRemove({ ...list.payload, name }), "Could not remove that.", name);
    else draw();
  }

  async function add(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (isBusy) return;
    const [name, value] = [nameField.value.trim(), valueField.value];
    if (!name || !value) {
      showError(name ? "Give it a value." : "Give it a name.");
      (name ? valueField : nameField).focus();
      return;
    }
    isBusy = true;
    const saved = await take(
      window.zpAgent.envSet({ ...list.payload, name, value }),
      "Could not save that.",
      name,
    );
    isBusy = false;
    if (!saved) return;
    nameField.form!.reset();
    nameField.focus();
  }

  async function importFile(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    const asked = list;
    const answer = await answerOf(window.zpAgent.envImport(asked.payload));
    isBusy = false;
    if (answer.ok) {
      const skipped = answer.skipped.length > 0 ? ` Skipped ${answer.skipped.join(", ")}.` : "";
      flashNote(`Loaded ${countLabel(answer.added + answer.updated, "variable")}.${skipped}`);
      void forgetPromptsWithSecrets();
      asked.vars = answer.vars;
      asked.revealed.clear();
      showError("");
      draw();
    } else if (!("canceled" in answer)) showError(answer.error || "Could not read that file.");
  }
}

/**
 * The scopes of the place on screen, the broadest first. A chat gets all variables, and the closer ones win.
 */
function scopesOnScreen(): Scope[] {
  const space = activeSpace()!;
  const repoPath = space.path;
  const chat = activeChat();
  const worktreeId = chat ? chatWorktreeId(chat) : (state.activeWorktreeId ?? "");
  const project: Scope = {
    value: "project",
    label: "Project",
    tip: "Every chat in this project gets these, in its worktrees and folders too",
    whenEmpty: "No variables yet. Add one below, or load a .env file.",
    payload: { repoPath, worktreeId: "" },
  };
  const row: Scope = {
    value: "worktree",
    label: findWorktree(space, worktreeId)?.name || "Worktree",
    tip: "Every chat here gets these, over the project's",
    whenEmpty: "Nothing here yet. Chats here still get the project's variables.",
    payload: { repoPath, worktreeId },
  };
  const own: Scope = {
    value: "chat",
    label: "This chat",
    tip: chat ? "Only this chat gets these" : "Open a chat first",
    whenEmpty: "Nothing for this chat only. It still gets the shared variables.",
    payload: chat && { repoPath, chatId: chat.id },
  };
  return worktreeId ? [project, row, own] : [project, own];
}

function field(placeholder: string, label: string): HTMLInputElement {
  return h("input", {
    class: "t-field",
    placeholder,
    "aria-label": label,
    autocomplete: "off",
    spellcheck: "false",
  });
}

/** Its tip is the browser's own, since the app's tips stay away while a panel is open. */
function action(
  label: string,
  tip: string,
  click: (event: MouseEvent) => unknown,
  look: string | false = false,
): HTMLElement {
  return h("button", { type: "button", class: look, title: tip, click }, label);
}
