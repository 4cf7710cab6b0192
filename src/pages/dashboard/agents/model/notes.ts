import { showToast } from "../../../shared/toast.ts";

/**
 * Shows a toast. Unless it tells of an error, it only confirms what the user just did, and so is a quiet one.
 */
export function flashNote(text: string, kind?: "error", raisedBy?: number): void {
  if (text) showToast(text, kind ?? "quiet", raisedBy);
}
