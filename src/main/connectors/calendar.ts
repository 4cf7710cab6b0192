/** The next meetings in the user's connected calendars, for their reminders. */

import type { CalendarMeeting } from "../../common/contract/records/meetings.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import type { Log } from "../base/reporting.ts";
import type { Accounts } from "./accounts.ts";
import type { CloudApps } from "./cloud-apps.ts";
import { kindOf, SignedOutError } from "./failures.ts";
import type { ConnectionRow } from "./store.ts";

const PROVIDER = "composio:googlecalendar";
const TOOL = "GOOGLECALENDAR_EVENTS_LIST";
const READ_EVERY_MS = 10 * 60_000;
const BACK_MS = 3_600_000;
const AHEAD_MS = 24 * BACK_MS;
const MOST_EVENTS = 50;

export interface UpcomingMeetings {
  meetings: CalendarMeeting[];
}

export function createCalendar({
  accounts,
  apps,
  clock,
  log,
}: {
  accounts: Accounts;
  apps: CloudApps;
  clock: Clock;
  log: Log;
}) {
  let last = { of: "", at: -Infinity, meetings: [] as CalendarMeeting[] };
  let reading: { of: string; done: Promise<UpcomingMeetings> } | undefined;

  async function readOne(row: ConnectionRow): Promise<CalendarMeeting[] | null> {
    const now = clock.now();
    try {
      const answer = await apps.execute(row.remoteId ?? "", TOOL, {
        calendarId: "primary",
        timeMin: new Date(now - BACK_MS).toISOString(),
        timeMax: new Date(now + AHEAD_MS).toISOString(),
        singleEvents: true,
        orderBy: "startTime",
        maxResults: MOST_EVENTS,
      });
      return recordsOf(fieldsOf(answer).items).flatMap((event) => meetingOf(event, row) ?? []);
    } catch (error) {
      log(`[connectors] a calendar could not be read: ${kindOf(error)}`);
      if (error instanceof SignedOutError) accounts.expire(row);
      return null;
    }
  }

  async function readAll(of: string, calendars: ConnectionRow[]): Promise<UpcomingMeetings> {
    const read = (await Promise.all(calendars.map(readOne))).filter((meetings) => meetings !== null);
    const before = last.of === of ? last.meetings : [];
    last = { of, at: clock.steady(), meetings: read.length > 0 ? merged(read.flat()) : before };
    return { meetings: last.meetings };
  }

  return async function upcomingMeetings({ force = false } = {}): Promise<UpcomingMeetings> {
    const calendars = accounts
      .list()
      .filter(({ providerId, status }) => providerId === PROVIDER && status === "connected");
    if (calendars.length === 0) return { meetings: [] };
    const of = [accounts.ownerId(), ...calendars.map(({ id }) => id).sort()].join();
    if (!force && last.of === of && clock.steady() - last.at < READ_EVERY_MS)
      return { meetings: last.meetings };
    if (reading?.of === of) return reading.done;
    const own = { of, done: readAll(of, calendars) };
    reading = own;
    return own.done.finally(() => {
      if (reading === own) reading = undefined;
    });
  };
}

/** Null for what is no meeting with others: a day's note, a block of the user's own, or one they don't go to. */
function meetingOf(event: Fields, { identity }: ConnectionRow): CalendarMeeting | null {
  const start = textOf(fieldsOf(event.start).dateTime);
  const invited = recordsOf(event.attendees);
  const self = invited.find((one) => one.self === true);
  const others = invited.filter((one) => one !== self && one.resource !== true);
  const meetUrl = videoLinkOf(event);
  if (!start || event.status === "cancelled" || self?.responseStatus === "declined") return null;
  if (!meetUrl && others.length === 0) return null;
  const id = textOf(event.id);
  return {
    id,
    iCalUID: textOf(event.iCalUID) || id,
    title: textOf(event.summary).trim() || "Meeting",
    start,
    end: textOf(fieldsOf(event.end).dateTime) || null,
    meetUrl,
    accountEmail: textOf(self?.email) || identity.displayName,
    attendees: others.map(({ displayName, email }) => ({ name: textOf(displayName), email: textOf(email) })),
  };
}

function videoLinkOf({ hangoutLink, conferenceData }: Fields): string {
  const entries = recordsOf(fieldsOf(conferenceData).entryPoints);
  const video = entries.find(({ entryPointType }) => entryPointType === "video");
  return [hangoutLink, video?.uri].map(textOf).find((link) => link.startsWith("https://")) ?? "";
}

/** A meeting may stand in several of the user's calendars. */
function merged(meetings: CalendarMeeting[]): CalendarMeeting[] {
  const byTime = new Map<string, CalendarMeeting>();
  for (const meeting of meetings) {
    const key = `${meeting.iCalUID} ${Date.parse(meeting.start)}`;
    if (!byTime.has(key)) byTime.set(key, meeting);
  }
  return [...byTime.values()].sort((one, other) => Date.parse(one.start) - Date.parse(other.start));
}
