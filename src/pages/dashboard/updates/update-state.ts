/** How far an update of the app is. The button in the rail, its release notes and the row in Settings all show this. */
import type { UpdateInfo, UpdateStep } from "../../../common/contract/records/app.ts";
import { answerOf } from "../../shared/main-answers.ts";

export interface Update {
  stage: "none" | "available" | UpdateStep["stage"] | "failed";
  /** The version on offer, or "". It stays after a failure, so that the update can be tried again. */
  version: string;
  notes: string[];
  /** How much has been downloaded, from 0 to 1; null while the size is unknown. */
  part: number | null;
  waitsForWork: boolean;
  /** Why the update failed. */
  error: string;
  /** The outcome of the last check that the user asked for. */
  check: "none" | "running" | "nothing new" | "failed" | "no updater";
}

const NOTHING: Update = {
  stage: "none",
  version: "",
  notes: [],
  part: null,
  waitsForWork: false,
  error: "",
  check: "none",
};

/** The page's one record. Only this file changes it. */
export const update = { ...NOTHING };

const listeners = new Set<() => void>();
let attempt = 0;

/** Runs once, when the page starts. */
export function followUpdates(): void {
  const { zpDash } = window;
  Object.assign(update, NOTHING);
  zpDash.onUpdateAvailable(offerUpdate);
  zpDash.onUpdateProgress(({ received, total }) => showProgress(received, total));
  zpDash.onUpdateStage(showStep);
  zpDash.onUpdateInstalling(() => showStep({ stage: "installing", version: update.version }));
  zpDash.onUpdateError(({ message }) => showFailure(message));
  zpDash.canUpdate().then(
    (can) => can || change({ check: "no updater" }),
    () => {},
  );
}

/** Returns the function that ends the subscription. */
export function onUpdateChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** True from the click on "Update now" until the app restarts or the update fails. */
export function isUpdating({ stage }: Update = update): boolean {
  return stage !== "none" && stage !== "available" && stage !== "failed";
}

function offerUpdate({ version, notes }: { version: string; notes: readonly string[] }): void {
  if (!version || isUpdating()) return;
  change({
    ...NOTHING,
    stage: "available",
    version,
    notes: notes.map((note) => note.trim()).filter(Boolean),
  });
}

export async function checkForUpdate(): Promise<void> {
  if (isUpdating() || update.check === "running") return;
  change({ check: "running" });
  const failed: UpdateInfo = { available: false, error: "update check failed" };
  const found = await window.zpDash.checkUpdate().catch(() => failed);
  if (isUpdating()) forgetCheck();
  else if (found.available) offerUpdate(found);
  else change({ check: found.error ? "failed" : found.noUpdater ? "no updater" : "nothing new" });
}

/** Clears the outcome of a check, once the user has read it. */
export const forgetCheck = (): void => change({ check: "none" });

/** For "Update now" and "Try again". The progress comes as pushes, so only a refusal is handled here. */
export async function startUpdate(): Promise<void> {
  if (isUpdating() || !update.version) return;
  const current = ++attempt;
  change({ stage: "downloading", part: null, error: "" });
  const answer = await answerOf(window.zpDash.startUpdate());
  if (!answer.ok && current === attempt) showFailure(answer.error);
}

/** The ring never goes back, since a download that starts over would look like a loss. */
function showProgress(received: number, total: number): void {
  if (isUpdating() && update.stage !== "downloading") return;
  const part = total > 0 ? Math.min(1, Math.max(update.part ?? 0, received / total)) : null;
  change({ stage: "downloading", part });
}

function showStep({ stage, version, waitsForWork = false }: UpdateStep): void {
  if (version && version !== update.version) change({ version, notes: [] });
  if (stage === "downloading") showProgress(0, 0);
  else change({ stage, waitsForWork });
}

function showFailure(error = ""): void {
  change({ stage: "failed", error: error.trim(), part: null });
}

function change(changes: Partial<Update>): void {
  Object.assign(update, changes);
  for (const listener of listeners) listener();
}
