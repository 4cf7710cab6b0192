/** Reminds the user of each meeting in their calendar, shortly before it starts. */

import type { CalendarMeeting } from "../../common/contract/records/meetings.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { regionTime } from "../base/region-time.ts";
import type { Notifications } from "../notifications/index.ts";
import type { Voice } from "../voice/index.ts";
import type { MeetingLinks } from "./meeting-links.ts";

const MINUTE_MS = 60_000;
const INTERVAL_MS = MINUTE_MS;
const AHEAD_MS = 5 * MINUTE_MS;
/** A meeting that began this long ago at most is still worth joining. */
const LATE_MS = 5 * MINUTE_MS;
/** Longer than an agent's card: it asks for a decision. */
const CARD_LIFE_MS = 60_000;

export type FetchMeetings = () => Promise<{ meetings: CalendarMeeting[] }>;

export interface ReminderParts {
  clock: Clock;
  fetchMeetings: FetchMeetings;
  remind(meeting: CalendarMeeting): void;
}

export interface Reminders {
  start(): void;
  stop(): void;
  /** Looks now, as after a sleep. Never rejects. */
  sync(): Promise<void>;
}

export function createReminders({ clock, fetchMeetings, remind }: ReminderParts): Reminders {
  /** The meetings that were reminded of, with the time from which that can be forgotten. */
  const delivered = new Map<string, number>();
  let cancel: CancelTimer | undefined;
  let isReading = false;

  const keyOf = ({ iCalUID, id, start }: CalendarMeeting) => `${iCalUID || id}|${start}`;

  function nextDue(meetings: readonly CalendarMeeting[], now: number): CalendarMeeting | undefined {
    return meetings
      .filter((meeting) => {
        const startsIn = Date.parse(meeting.start) - now;
        return startsIn <= AHEAD_MS && startsIn >= -LATE_MS && !delivered.has(keyOf(meeting));
      })
      .toSorted((one, other) => Date.parse(one.start) - Date.parse(other.start))[0];
  }

  /** Without a calendar, or offline, there is simply nothing to remind of. */
  async function sync(): Promise<void> {
    if (isReading) return;
    isReading = true;
    try {
      const { meetings } = await fetchMeetings();
      const now = clock.now();
      for (const [key, until] of delivered) if (until < now) delivered.delete(key);
      const due = nextDue(meetings, now);
      if (!due) return;
      delivered.set(keyOf(due), Date.parse(due.start) + LATE_MS);
      remind(due);
    } catch {
      // The next look may find one.
    } finally {
      isReading = false;
    }
  }

  return {
    start() {
      if (cancel) return;
      cancel = clock.every(INTERVAL_MS, () => void sync());
      void sync();
    },
    stop: () => cancel?.(),
    sync,
  };
}

export interface ReminderCardParts {
  showCard: Notifications["showCard"];
  links: Pick<MeetingLinks, "isMeet" | "open">;
  clock: Clock;
  /** Says it during a talk with Wren. */
  sayNow: Voice["sayNow"];
}

export function showReminder(
  { title, start, meetUrl, accountEmail }: CalendarMeeting,
  { showCard, links, clock, sayNow }: ReminderCardParts,
): void {
  const canJoin = links.isMeet(meetUrl);
  const when = whenText(start, clock.now());
  const name = title || (canJoin ? "Google Meet" : "Meeting");
  sayNow({ meeting: true, text: name, when });
  showCard({
    title: name,
    body: accountEmail ? `${when} · ${accountEmail}` : when,
    tone: "attention",
    action: canJoin ? "Join" : "Done",
    lifeMs: CARD_LIFE_MS,
    onClick: () => canJoin && void links.open(meetUrl),
  });
}

function whenText(start: string, now: number): string {
  const begins = Date.parse(start);
  return begins ? `${begins <= now ? "Started" : "Starts"} at ${regionTime(begins)}` : "Starting soon";
}
