/** Which accounts a chat's agent may use: a switch for each. */
import type { ConnectorConnection } from "../../../../common/contract/connectors.ts";
import { h } from "../../../design/elements.ts";
import { menu } from "../../../design/menu.ts";
import { askConnectors } from "../../../shared/connector-calls.ts";
import { switchButton } from "../../../shared/settings-rows.ts";
import { chatRecordOf } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";
import { showNotice } from "../model/notices.ts";
import { showScreen } from "../model/other-screens.ts";
import { composerCli } from "../model/settings/approval-level.ts";
import {
  type ConnectorContext,
  chooseAccounts,
  connectorAccounts,
  startingAccounts,
  TamselConnectors,
} from "../model/settings/connectors.ts";
import { panelButton, panelHead, panelNote, repaint } from "./panel-parts.ts";
import { openSidePanel } from "./side-panel.ts";

/** The CLIs that the app gives MCP servers. */
const SPEAK_MCP = ["claude", "codex"];

/** The accounts are read first, so that the panel opens at its final height. */
export async function prepareConnectorsPanel(
  anchor: HTMLElement,
  context: ConnectorContext | null,
): Promise<() => void> {
  // Made once and refilled by each paint, so an open panel keeps its element while its rows
  // change.
  const content = h("div", { id: "agentConnectorsPop" });
  // Without a context no switches are drawn, so there is no need to wait for a fresh reading.
  if (context) await TamselConnectors.refresh();

  function paint(): void {
    const accounts = connectorAccounts();
    const hasNone = accounts.length === 0;
    repaint(content, [
      panelHead("Connected apps"),
      panelNote(
        hasNone
          ? "Connect your mail, calendar or another app, and an agent can use it where you turn it on."
          : context?.chatId
            ? "This chat’s agent can use what is on, while it answers you."
            : "The next chat’s agent can use what is on, while it answers you.",
      ),
      ...(context ? accounts.map((account) => accountRow(account, context)) : []),
      context !== null && !hasNone && startRow(context),
      h(
        "div",
        { class: "agent-side-foot" },
        panelButton(
          hasNone ? "Connect an app" : "Open Connectors",
          openScreen,
          hasNone ? "" : "t-btn--plain",
        ),
      ),
    ]);
  }

  // The row takes its state at the moment of painting, and its switch builds the next choice from
  // that. After each change the rows must therefore be painted again, or the next switch would
  // start from an old list and drop the change before.
  function accountRow(account: ConnectorConnection, place: ConnectorContext): HTMLElement {
    const { id, name, label, identity, status, isServer, wantsRights } = account;
    const on = TamselConnectors.snapshot(place);
    const own = label || identity.displayName;
    // The whole list is handed on, not the difference: with gmail-1 on, turning on notes-1 gives
    // both ids, and turning gmail-1 off then leaves notes-1.
    const toggle = (wanted: boolean) =>
      change(place, wanted ? [...on, id] : on.filter((other) => other !== id));
    const isExpired = status !== "connected";
    // A chat that is not begun yet has no id and is looked up as null.
    const cli = composerCli(chatRecordOf(place.chatId || null));
    // One line at most, the most pressing first: an account that is signed out and also wants
    // rights shows the sign-in. The CLI matters only for servers, and the value is false when
    // nothing is wrong, which leaves the line out.
    const trouble = isExpired
      ? "Needs to sign in again"
      : wantsRights
        ? "Wants more rights"
        : isServer && !SPEAK_MCP.includes(cli) && "Only Claude Code and Codex can use it";
    return h(
      "div",
      { class: "agent-connector" },
      h(
        "div",
        {},
        h("b", {}, name),
        own && h("span", {}, own),
        trouble && h("span", { class: "is-error" }, trouble),
      ),
      (isExpired || wantsRights) && panelButton("Reconnect", () => reconnect(account, place.chatId)),
      switchButton(own ? `${name}, ${own}` : name, on.includes(id), toggle),
    );
  }

  function startRow(place: ConnectorContext): HTMLElement {
    const on = TamselConnectors.snapshot(place);
    // Sorted copies, so that the order of choosing doesn't count: a, b equals b, a. Sorting in
    // place would change the order of the lists themselves.
    const isSame = String([...startingAccounts(place)].sort()) === String([...on].sort());
    const label = "Use for new chats in this project";
    async function toggle(wanted: boolean): Promise<void> {
      const { projectId } = place;
      // Turning it off stores an empty list, so new chats in the project then start with no
      // account. This chat's own choice stays as it is.
      const answer = await askConnectors("setAccess", { projectId, connectionIds: wanted ? on : [] });
      if (!answer.ok) flashNote(answer.error, "error");
      // Read again after a failure too, so that the switch is drawn from what startingAccounts
      // gives and not from the press.
      await TamselConnectors.refresh();
      paint();
    }
    // Two empty lists are equal as well, but with nothing chosen the switch must not look on.
    const button = switchButton(label, isSame && on.length > 0, toggle);
    // Disabled only when both lists are empty, since there is then nothing to store and nothing to
    // clear.
    button.disabled = on.length + startingAccounts(place).length === 0;
    return h("div", { class: "agent-connector is-last" }, h("div", {}, label), button);
  }

  // Painted twice. The first paint comes before the wait, so that a switch pressed during the
  // saving already builds on this choice. The second shows how the saving ended, also when it
  // failed.
  async function change(place: ConnectorContext, ids: string[]): Promise<void> {
    const saving = chooseAccounts(place, ids);
    paint();
    const error = await saving;
    if (error) flashNote(error, "error");
    paint();
  }

  // Filled before the opener is handed back, so the caller can open the panel at once without a
  // jump in height.
  paint();
  return () => {
    openSidePanel({
      anchor,
      above: true,
      label: "Connected apps",
      className: "agent-connectors",
      content,
      refresh: paint,
    });
  };
}

/**
 * Waits until the sign-in in the browser has ended, so the panel may be closed or another chat
 * open by the time the answer comes. That is why the chat's id is passed along and not read
 * afterwards.
 */
async function reconnect(account: ConnectorConnection, chatId = ""): Promise<void> {
  const { id, name } = account;
  flashNote(`Sign in to ${name} in your browser.`);
  const answer = await askConnectors("reconnect", { connectionId: id });
  if (answer.ok) return flashNote(`${name} is connected again.`);
  // The user may still be in the browser, where a toast would pass unseen.
  const again = { label: "Try again", act: () => reconnect(account, chatId) };
  // The notice belongs to the chat and its button runs the same call again. Without a chat there
  // is no place for it, so a toast has to do.
  if (chatId) showNotice(chatId, { text: `${name}: ${answer.error}`, button: again });
  else flashNote(answer.error, "error");
}

function openScreen(): void {
  // Closed first, or the panel would stay open while the screen beneath it changes.
  menu.close();
  void showScreen("connectors");
}
