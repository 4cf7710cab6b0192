/** The composer's plug: how many accounts the chat's agent may use, and the way to turn them on and off. */
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { afterStart } from "../../../shared/after-start.ts";
import { countLabel } from "../../../shared/formats.ts";
import { chip, fillOnce } from "../model/controls.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import {
  CONNECTORS,
  connectorAccounts,
  connectorContext,
  TamselConnectors,
} from "../model/settings/connectors.ts";
import { state } from "../model/state.ts";
import type { PanePart } from "../model/view-part.ts";
import { refreshSidePanel, toggleSidePanel } from "./side-panel.ts";

/**
 * False until the page's start is over. Till then syncChip draws from the snapshot but sets no
 * context.
 */
const start = ownState(() => ({ isOver: false }));

export const connectorsChip: PanePart = {
  slot: "composer-end",
  build: () => [chip("agentConnectorsBtn", { "aria-haspopup": "dialog" })],
  start() {
    // The accounts are read before the panel is refreshed, since the panel paints from what the
    // last reading left.
    window.zpConnectors.onChanged(async () => {
      await TamselConnectors.refresh();
      refreshSidePanel({ chatId: state.activeChatId });
    });
    void afterStart().then(() => {
      start.isOver = true;
      // Nothing else need change at this moment, so the chip is drawn again by hand. That draw is
      // the first to pass the context on.
      redraw.topic(CONNECTORS);
    });
  },
  bind(pane) {
    const button = pane.part("agentConnectorsBtn");
    // The panel's code is imported on the first press, and the context is read at each press,
    // because the pane may show another chat by then.
    const prepare = async () =>
      (await import("./connectors-panel.ts")).prepareConnectorsPanel(button, connectorContext(pane.chatId));
    button.addEventListener("click", () => toggleSidePanel(button, prepare));
  },
  follows: ["composer", CONNECTORS],
  draw: syncChip,
};

function syncChip(pane: Pane): void {
  const context = connectorContext(pane.chatId);
  if (start.isOver) TamselConnectors.setContext(context);
  const ids = TamselConnectors.snapshot(context);
  // Counted from the accounts that exist, not from the ids. With three ids chosen and one of those
  // accounts removed, the chip shows 2.
  const on = connectorAccounts().filter(({ id }) => ids.includes(id));
  // Only accounts that are turned on count here, so an expired one that this chat doesn't use
  // marks nothing.
  const expired = on.some(({ status }) => status !== "connected");
  const button = pane.part("agentConnectorsBtn");
  // The key joins the count and the trouble, for example "2 true". With no account on, the plug
  // stands alone without a 0.
  fillOnce(button, `${on.length} ${expired}`, () => [
    h("span", { class: "agent-chip__icon" }, iconElement("connectors", 14)),
    ...(on.length > 0 ? [h("span", { class: "agent-chip__label" }, String(on.length))] : []),
  ]);
  // Set outside the filling, as it belongs to the button itself and must also go away when the
  // trouble ends.
  button.classList.toggle("has-trouble", expired);
  const count = on.length > 0 ? `${countLabel(on.length, "account")} on` : "none on";
  describe(button, `Connected apps: ${count}${expired ? ". One needs to sign in again" : ""}`);
}
