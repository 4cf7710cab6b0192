/** The bell in the bar. Its panel is read when it is first opened. */
import "./bell.css";
import type { NotificationList } from "../../../../common/contract/records/outputs.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { element } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";
import type { ViewPart } from "../model/view-part.ts";
import type { BellPanel } from "./bell-panel.ts";

const own = ownState(() => ({
  list: { items: [], unseen: 0 } as NotificationList,
  panel: null as BellPanel | null,
}));

export const bell: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "button",
      {
        id: "agentBell",
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        "data-analytics-id": "agent_notifications",
        click: toggle,
      },
      iconElement("bell"),
    ),
  ],
  start() {
    let wasPushed = false;
    window.zpAgent.onNotifications((list) => {
      wasPushed = true;
      apply(list);
    });
    window.zpAgent.notifications().then(
      (list) => !wasPushed && list.items && apply(list),
      () => {},
    );
    paint();
  },
};

function apply(list: NotificationList): void {
  own.list = list;
  own.panel?.apply(list);
  paint();
}

async function toggle({ detail }: MouseEvent): Promise<void> {
  const { createBellPanel } = await import("./bell-panel.ts");
  own.panel ??= createBellPanel({ bell: element("agentBell")!, list: own.list, changed: paint });
  own.panel.toggle({ byKey: detail === 0 });
}

function paint(): void {
  const button = element("agentBell")!;
  const isOpen = own.panel?.isOpen() ?? false;
  const unseen = isOpen ? 0 : own.list.unseen;
  const label = unseen > 0 ? `Notifications, ${unseen} new` : "Notifications";
  button.classList.toggle("has-unseen", unseen > 0);
  describe(button, label);
  button.ariaExpanded = String(isOpen);
}
