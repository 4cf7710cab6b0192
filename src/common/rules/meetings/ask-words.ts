/** The texts of a chat about a meeting: how its first message begins, and what its agent's steps are called. */

/** Stands between the instructions of a first message and the question, so that the history shows only the question. */
const QUESTION_MARK = "\n\nQuestion:\n";

export interface AskedMeeting {
  id: string;
  title: string;
  started_at: number | string;
}

export function firstMessage({ id, title, started_at }: AskedMeeting, question: string): string {
  const date = new Date(started_at);
  const when = Number.isNaN(date.getTime())
    ? ""
    : ` from ${date.toLocaleString("en-US", { dateStyle: "medium", timeStyle: "short" }).replaceAll(/\s/g, " ")}`;
  const lines = [
    `I am asking about my recorded meeting "${title || "Untitled meeting"}"${when} (Tamsel meeting id ${id}).`,
    `Read it first with \`tamsel-meetings show ${id} --notes\`, and use \`tamsel-meetings show ${id} --full\` when you need the whole transcript. \`tamsel-meetings search <words>\` finds things said in other meetings.`,
    "Answer from what was said, and say so plainly when the meeting does not cover something. Keep it short. Do not change or create files unless I ask.",
  ];
  return lines.join("\n") + QUESTION_MARK + question;
}

export function questionIn(text: string): string {
  const mark = text.lastIndexOf(QUESTION_MARK);
  return mark < 0 ? text : text.slice(mark + QUESTION_MARK.length);
}

/** What a tool call did, in the user's words. */
export function stepLabel({ name, text }: { name?: string; text: string }): string {
  const [, command, rest = ""] = /tamsel-meetings\s+(show|search|list)\b(.*)/.exec(text) ?? [];
  if (command === "search") return "Searched your meetings";
  if (command === "list") return "Looked through your meetings";
  if (command === "show") return rest.includes("--full") ? "Read the full transcript" : "Read the meeting";
  return name ? `Used ${name}` : "Used a tool";
}

/**
 * Whether a command only reads meetings. The shell must find nothing else in it to do, so that what somebody said in a
 * call can't get a command past the user.
 */
export function onlyReadsMeetings(command: string): boolean {
  return /^tamsel-meetings(?: [\w .,:'"@%+=/-]*)?$/.test(command.trim());
}
