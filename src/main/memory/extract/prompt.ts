import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { type Candidate, labelOf } from "../store/lesson.ts";
import type { TaskRecord } from "../store/task.ts";
import { lines } from "../store/texts.ts";

const MAX_FILES_SHOWN = 40;

const LESSONS = `LESSONS

The session may show four kinds, each with the proof it takes:
- decision: a call the user made about the product or the process that the code cannot show. Proof: the user's own words.
- correction: something an agent said or assumed that the user or a check showed wrong, and what is true instead. Proof: the user's words, or what the agent reported the check showed.
- trap: something that looks right and is not, found by running something. Proof: what the agent reported the command or check showed, or the error it quoted.
- dead_end: an approach that was tried and did not work, and why. Proof: what the agent said was run and what happened.

Do not record how the code works or where something lives, what the session did (that is a task), commit or release status, anything true only of this one task, or secrets. A problem found and fixed in the same session is no trap; record once any rule that the fix leaves behind.

Each lesson needs a short quote copied exactly, character for character, from the session. The session shows only what the user and the agent wrote, with tool output as "[ran N tool calls]", so quote the words that report a result. Tamsel checks that the quote is there and drops the lesson if it is not. Without a quote there is no lesson.`;

const ACTIONS = `Give each lesson an action: "new", or "confirms", "replaces" or "disproves" with the note's id in "id". It confirms a note when the session showed that it still holds, replaces it when it gives a better or updated version, and disproves it when the session showed it wrong (the lesson is then the truth).

An empty list is a normal answer, and better than invention.`;

const TASKS = `TASKS

A task is a piece of work the user asked for that made real progress in this session: code or files changed, something built, deployed, released or configured, or an investigation that reached a conclusion. Questions answered without doing anything, small talk and plans nobody started are not tasks. One request is one task, however many steps it took.`;

const DETAILS = `A task's details hold what was asked, what was changed and why, the exact paths, names, commands, settings and numbers, how it was verified and what that showed, and what is still open, from the session only. Its status is "done" only when the session shows the work finished, "partial" while it is under way, and "abandoned" when it was dropped.`;

const ANSWER = `Answer with JSON and nothing else:
{"lessons": [{"kind": "decision|correction|trap|dead_end", "text": "one sentence a future agent can act on, understandable months later", "why": "one short clause: what happened that makes it matter", "proof": "a short quote copied exactly from the session", "files": ["the paths it is about, if any"], "area": "one word, such as release, tests or ui", "action": "new|confirms|replaces|disproves", "id": "the note id for confirms, replaces or disproves, else empty", "confidence": 0.0}],
 "tasks": [{"id": "the id of a listed task that this one continues, or empty", "title": "a short name for the work, under 12 words", "status": "done|partial|abandoned", "summary": "one sentence: what was done and the result", "details": "the full account asked for above", "files": ["the paths this task changed"]}]}

Confidence, from 0.0 to 1.0, is how sure you are that the lesson is true and will stay true. A guess scores low and is dropped. Write "text", "why", "summary" and "details" without em dashes or en dashes (use a period, a comma, a colon or parentheses instead); "proof" is still copied exactly.`;

interface Material {
  projectName: string;
  transcript: string;
  neighbours: Candidate[];
  recentTasks: TaskRecord[];
  files: string[];
}

export function extractionPrompt({
  projectName,
  transcript,
  neighbours,
  recentTasks,
  files,
}: Material): string {
  return paragraphs(
    `You keep the shared memory of the coding agents that work on the project "${projectName}". From the session that has just happened, write down two things: the lessons a future agent on this project must not have to learn again, and the tasks the session worked on, so that the work can be looked up later.`,
    LESSONS,
    listed(
      "Notes already in project memory that may be related (id, kind, text):",
      neighbours.map((note) => `${note.id} [${labelOf(note)}] ${note.text}`),
      "Do not record any of these again in other words.",
    ),
    ACTIONS,
    TASKS,
    listed(
      "Tasks already recorded from this conversation:",
      recentTasks.map(
        ({ id, status, title, summary }) => `- ${id} [${status}] ${title}${summary && `: ${summary}`}`,
      ),
      'If the session went on with one of them, give its id and where it stands now, with only what is new in "details".\nDo not record it again as a new task.',
    ),
    listed(
      "Files the session wrote, measured from its tool calls:",
      files.slice(0, MAX_FILES_SHOWN).map((file) => `- ${file}`),
    ),
    DETAILS,
    `Session:\n${transcript}`,
    ANSWER,
  );
}

function listed(heading: string, items: string[], closing = ""): string {
  return items.length > 0 ? paragraphs(lines(heading, ...items), closing) : "";
}
