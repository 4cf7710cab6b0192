/** The phone in the bar, for accounts that may share their agents. Its dialog is read when it is first opened. */
import "./remote-button.css";
import type { RemoteProject, RemoteStatus } from "../../../../common/contract/remote.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { afterStart } from "../../../shared/after-start.ts";
import { keepingKeys } from "../../../shared/typed-meanwhile.ts";
import { element } from "../model/frame.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";

/** While agents are shared, a phone may ask to come in, and sharing ends by itself. */
const POLL_MS = 5000;

export const remoteButton: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "button",
      {
        id: "agentRemoteBtn",
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        hidden: true,
        "aria-haspopup": "dialog",
        "data-analytics-id": "agent_remote",
        click: open,
      },
      iconElement("phone"),
    ),
  ],
  start() {
    window.zpDash.onAppFeaturesChanged(() => void follow());
    void afterStart().then(follow);
  },
};

async function open(): Promise<void> {
  const { openRemoteDialog } = await keepingKeys(() => import("../../remote/remote-dialog.ts"));
  openRemoteDialog({ project: sharedProject, changed });
}

/** The open project, with its own rows and no other project's. */
function sharedProject(): RemoteProject | null {
  const { spaces, activeSpaceId } = state;
  const space = spaces.find(({ id }) => id === activeSpaceId) ?? spaces[0];
  return space?.path ? { path: space.path, name: space.name, spaces: [space] } : null;
}

async function follow(): Promise<void> {
  const status = await window.zpRemote.status().catch(() => null);
  if (!status) return;
  element("agentRemoteBtn")!.hidden = !status.allowed && status.state !== "on";
  changed(status);
}

function changed({ state: now, pending }: RemoteStatus): void {
  const button = element("agentRemoteBtn")!;
  const isOn = now === "on";
  const isAsked = isOn && pending.length > 0;
  const label = isAsked ? "A phone asks to use your agents" : `Remote access is ${isOn ? "on" : "off"}`;
  button.classList.toggle("is-sharing", isOn);
  button.classList.toggle("is-asked", isAsked);
  describe(button, label);
  clearTimeout(Number(button.dataset.timer));
  if (isOn) button.dataset.timer = String(setTimeout(follow, POLL_MS));
}
