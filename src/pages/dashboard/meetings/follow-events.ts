/** Hears of recordings on every screen. The code that handles these events is only read at the first one. */
import type { BackendEvent, MeetingEvent } from "../../../common/contract/records/backend.ts";
import type { Dashboard } from "../../shared/screen.ts";

export function followMeetings(dashboard: Dashboard): void {
  let loading: Promise<(event: MeetingEvent) => void> | undefined;

  async function load(): Promise<(event: MeetingEvent) => void> {
    const [{ meetings }, { followRecording }] = await Promise.all([
      import("./model.ts"),
      import("./recording-badge.ts"),
    ]);
    followRecording(dashboard, meetings);
    return meetings.hear;
  }

  window.zpBackend.onEvent((event) => {
    if (!isMeetingEvent(event)) return;
    loading ??= load();
    void loading.then((hear) => hear(event));
  });
}

function isMeetingEvent(event: BackendEvent): event is MeetingEvent {
  return event.type.startsWith("meeting_");
}
