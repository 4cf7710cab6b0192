import { showToast } from "../../../shared/toast.ts";

/** Tells the user something once. All but a failure confirms what they just did, and so is said quietly. */
export function flashNote(text: string, kind?: "error", raisedBy?: number): void {
  if (text) showToast(text, kind ?? "quiet", raisedBy);
}
