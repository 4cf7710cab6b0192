/** Which event of the calendar a recording belongs to. Those who were invited are the likely voices. */
import type { CalendarMeeting } from "../../common/contract/records/meetings.ts";

const MINUTE_MS = 60_000;
/** People join early ... */
const EARLY_START_MS = 15 * MINUTE_MS;
/** ... and meetings run over. */
const RECENT_END_MS = 5 * MINUTE_MS;
const USUAL_LENGTH_MS = 60 * MINUTE_MS;

export interface CalendarBody {
  title: string | null;
  start: string | null;
  end: string | null;
  ical_uid: string | null;
  attendees: { name: string; email: string }[];
}

/** Of the meetings that are on now, the one that starts nearest to now. */
export function pickCurrentEvent(meetings: readonly CalendarMeeting[], now: number): CalendarMeeting | null {
  const distance = (meeting: CalendarMeeting) => Math.abs(Date.parse(meeting.start) - now);
  const isOn = ({ start, end }: CalendarMeeting) => {
    const begins = Date.parse(start);
    const ends = Date.parse(end ?? "");
    return (
      begins <= now + EARLY_START_MS &&
      (Number.isNaN(ends) ? begins + USUAL_LENGTH_MS : ends) >= now - RECENT_END_MS
    );
  };
  return meetings.filter(isOn).toSorted((one, other) => distance(one) - distance(other))[0] ?? null;
}

export function calendarPayload({
  id,
  iCalUID,
  title,
  start,
  end,
  attendees,
}: CalendarMeeting): CalendarBody {
  return {
    title: title?.trim() || null,
    start: start || null,
    end: end || null,
    ical_uid: iCalUID || id || null,
    attendees: (attendees ?? [])
      .map(({ name, email }) => ({ name: (name ?? "").trim(), email: (email ?? "").trim() }))
      .filter(({ name, email }) => name || email),
  };
}
