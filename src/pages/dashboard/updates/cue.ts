/** The button at the foot of the rail that tells how far an update is, and opens its release notes. */
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { ringElement } from "../../design/markup.ts";
import type { Dashboard } from "../../shared/screen.ts";
import { checkForUpdate, followUpdates, isUpdating, onUpdateChange, update } from "./update-state.ts";

/** How much of the ring is drawn while it turns without a known progress. */
const QUARTER = 0.25;

const updateName = (version: string) => (version ? `Tamsel ${version}` : "The update");

export function showUpdateCue({ railFoot, showView }: Dashboard): void {
  const ring = ringElement();
  let canUpdate = false;
  const status = h("span", { class: "update-status", role: "status" });
  const button = h("button", {
    type: "button",
    id: "updateCue",
    class: "rail-button update-cue",
    "data-tip-side": "right",
    click: open,
  });

  async function open(): Promise<void> {
    if (isUpdating()) return;
    if (update.version) return (await import("./notes.ts")).toggleUpdateNotes();
    await showView("settings", "general");
    await checkForUpdate();
  }

  function draw(): void {
    const { stage, part, waitsForWork } = update;
    const isBusy = isUpdating();
    button.hidden = !canUpdate && !update.version;
    const label = labelOf();
    button.ariaLabel = label;
    button.dataset.tip = label;
    button.ariaDisabled = isBusy ? "true" : null;
    button.ariaHasPopup = isBusy ? null : "dialog";
    button.tabIndex = isBusy ? -1 : 0;
    button.classList.toggle("has-badge", stage === "available");
    button.classList.toggle("is-failed", stage === "failed");
    // The ring doesn't turn while the update waits for an agent, which may take hours.
    button.classList.toggle("is-endless", isBusy && part === null && !waitsForWork);
    ring.style.setProperty("--p", String(part ?? QUARTER));
    const picture = isBusy ? ring : iconElement(stage === "failed" ? "warning" : "download", 20);
    if (button.firstChild !== picture) button.replaceChildren(picture);
    if (stage !== "none") setText(status, label);
  }

  window.zpDash.canUpdate().then(
    (can) => {
      canUpdate = can;
      draw();
    },
    () => {},
  );
  followUpdates();
  onUpdateChange(draw);
  draw();
  railFoot.append(button, status);
}

function labelOf(): string {
  const { stage, version, waitsForWork } = update;
  switch (stage) {
    case "none":
      return "Check for updates";
    case "available":
      return `${updateName(version)} is available. View what's new`;
    case "downloading":
      return "Downloading update";
    case "installing":
      return "Installing update. Tamsel will restart";
    case "failed":
      return "Update needs attention. View details and try again";
    default:
      return waitsForWork
        ? "Preparing update. Waiting for running work to finish"
        : "Preparing update. Waiting for active dictation to finish";
  }
}
