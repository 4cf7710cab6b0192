/** The row in Settings that looks for a new version of the app, and tells how far its update is. */
import { here } from "../../shared/platform-words.ts";
import { row, rowButton, setDescription } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";
import { checkForUpdate, forgetCheck, isUpdating, onUpdateChange, update } from "./update-state.ts";

const OUTCOME_MS = 3000;

export function updatesRow(): HTMLElement {
  const button = rowButton("", press);
  const element = row({ title: "Updates", words: "version new" }, button);
  let timer: number | undefined;
  let check = update.check;

  async function press(): Promise<void> {
    if (button.ariaDisabled) return;
    if (!update.version) await checkForUpdate();
    if (update.version && !isUpdating()) (await import("./notes.ts")).openUpdateNotes();
  }

  function draw(): void {
    button.textContent = labelOf();
    button.hidden = update.check === "no updater";
    // It is marked as disabled and not made so, which would take the keyboard's focus away.
    button.ariaDisabled = isUpdating() || update.check === "running" ? "true" : null;
    const offer = update.version && `Version ${update.version} is available.`;
    const without = "This copy doesn't update itself. Get a newer one the way you got this one.";
    setDescription(element, here(update.check === "no updater" ? without : offer));
    if (update.check === check) return;
    check = update.check;
    clearTimeout(timer);
    if (check === "nothing new") timer = window.setTimeout(forgetCheck, OUTCOME_MS);
    if (check === "failed")
      showToast("Couldn't check for updates. Check your connection and try again.", "error");
  }

  onUpdateChange(draw);
  draw();
  return element;
}

function labelOf(): string {
  const { stage, check, version } = update;
  if (stage === "downloading") return "Downloading update...";
  if (stage === "installing") return "Installing update...";
  if (isUpdating()) return "Preparing to restart...";
  if (check === "running") return "Checking…";
  if (version) return "View update";
  if (check === "failed") return "Try again";
  return check === "nothing new" ? "You're up to date" : "Check for updates";
}
