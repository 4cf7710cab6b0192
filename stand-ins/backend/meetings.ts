/** The meetings half of the backend's stand-in. */
import type { Half, Program } from "./half.ts";

export function createMeetingsHalf({ emit }: Program): Half {
  let meetings = 0;
  return {
    routes: {
      "POST /api/meetings/detection/decline": () => ({ ok: true }),
      "GET /api/meetings/stats/daily": () => [],
      "POST /api/meetings/recordings/start"(_query, { call_id }) {
        const id = `meeting-${++meetings}`;
        emit({
          type: "meeting_started",
          meeting_id: id,
          call_id: typeof call_id === "string" ? call_id : undefined,
        });
        return { id };
      },
    },
  };
}
