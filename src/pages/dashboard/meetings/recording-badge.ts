import type { Dashboard } from "../../shared/screen.ts";
import type { MeetingsModel } from "./model.ts";

/** The rail tells of a recording whichever screen is shown. */
export function followRecording(
  { setBadge }: Pick<Dashboard, "setBadge">,
  { state, on }: MeetingsModel,
): void {
  const draw = () => setBadge("meetings", state.recording ? "Recording a meeting" : "");
  on(["recording"], draw);
  draw();
}
