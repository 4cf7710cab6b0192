import type { Dashboard } from "../../shared/screen.ts";
import type { MeetingsModel } from "./model.ts";

/** Marks the button of Meetings in the rail while a recording runs, on every screen. */
export function followRecording(
  { setBadge }: Pick<Dashboard, "setBadge">,
  { state, on }: MeetingsModel,
): void {
  const draw = () => setBadge("meetings", state.recording ? "Recording a meeting" : "");
  on(["recording"], draw);
  draw();
}
