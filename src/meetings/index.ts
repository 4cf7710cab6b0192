/** Recorded meetings. The backend records them; here are their links and the folder for chats about them. */
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { registerMeetingLinks } from "./meeting-links.ts";
import { registerMeetingsFolder } from "./meetings-folder.ts";

const MEET_HOST = "meet.google.com";

export interface MeetingsNeeds {
  backend: Pick<Backend, "activity">;
}

export function createMeetings({ desktop, env, home }: Host, { backend }: MeetingsNeeds): Domain {
  return {
    operations(registry) {
      registerMeetingsFolder(registry, home);
      registerMeetingLinks(registry, { shell: desktop.shell, meetHost: env.TAMSEL_MEET_HOST || MEET_HOST });
    },
    running: () => ({ meeting: backend.activity().meetingRecordingId !== null }),
  };
}
