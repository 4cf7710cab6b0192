/** What users are told of a version after they have moved to it. A release that should say something gets an entry. */
import type { ReleaseNotes } from "../../common/contract/records/app.ts";

type Entry = Omit<ReleaseNotes, "version">;

/** A short headline and two to five plain sentences for each version, as the app names itself. */
export const RELEASE_NOTES: Record<string, Entry> = {
  "0.1.0": {
    headline: "Your agents, inside your projects",
    highlights: [
      "Run your own coding agents as chats, watch them work and add to what they are doing.",
      "See what each answer changed, and have a second model review it.",
      "Web pages, files and terminals open beside the chat, and agents can use them too.",
      "Schedules, memory and connectors let agents take over the work that comes back every day.",
    ],
  },
};

export function notesFor(version: string): Entry | null {
  return Object.hasOwn(RELEASE_NOTES, version) ? RELEASE_NOTES[version]! : null;
}
