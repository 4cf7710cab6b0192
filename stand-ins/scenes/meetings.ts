import type { PlayedCall } from "../backend/meetings/played-call.ts";
import type { Scene } from "./scene.ts";

/** What is said in the call, line by line. */
const CALL: [speaker: string, text: string][] = [
  ["Speaker 1", "Morning, everyone. It's Dana. Shall we go through the release?"],
  ["You", "Yes. The tests are green since last night, so we could ship on Thursday."],
  ["Speaker 2", "Thursday works for support, if we get the release notes a day before."],
  ["Speaker 1", "I can write those. Tom, would you tell the beta group?"],
  ["Speaker 2", "Sure. I'll send it this afternoon, and ask them about the new import too."],
  ["You", "Good. One thing is still open: do we keep the old export for another month?"],
  ["Speaker 1", "I'd keep it. Two customers still use it every week."],
  ["Speaker 2", "Agreed. Let's look at the numbers again in January."],
];

const NOTES = `Title: Release on Thursday

The release ships on Thursday. Support gets the release notes a day before, and the old export stays for another month.

## Action items
- [ ] Write the release notes · Dana
- [ ] Tell the beta group and ask about the new import · Tom

## Decisions
- Ship on Thursday
  - The tests are green
- Keep the old export for another month

## Open
- Look at the export's numbers again in January`;

const NAMES = `Speaker 1 = Dana | It's Dana. Shall we go through the release?
Speaker 2 = Tom | Tom, would you tell the beta group?`;

/** `paceMs` is the time from the start of one line to that of the next. */
export function playedCall(paceMs: number): PlayedCall {
  return {
    app: "Google Meet",
    label: "Weekly sync",
    noticedAfterMs: 0,
    capture: { meeting_window: true, meeting_window_title: "Meet - Weekly sync" },
    lines: CALL.map(([speaker, text], at) => ({ speaker, text, atMs: at * paceMs, lastsMs: paceMs * 0.9 })),
  };
}

/** What the agent writes about the call, by the beginning of the backend's request. */
export const meetingAnswers = {
  "Write the notes of this": [{ say: [NOTES] }],
  "Who speaks in this": [{ say: [NAMES] }],
  "Name this recorded meeting": [{ say: ["Release on Thursday"] }],
};

export const meetingScenes: Record<string, Scene> = {
  meeting: {
    about: "a call: the offer to take notes, live lines, and the agent's notes when you ask for them",
    // At the demo's start the app first has to learn that it has meetings, so the call is noticed some
    // seconds later.
    backend: { call: { ...playedCall(4000), noticedAfterMs: 6000 } },
    programs: { claude: { passes: meetingAnswers } },
  },
};
