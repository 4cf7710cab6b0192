/** What a model is asked for the user's next message, and which of its replies may be offered. */

const ANSWER_TAIL_CHARS = 4000;
const QUESTION_CHARS = 1500;
const MAX_WORDS = 8;
const MAX_CHARS = 60;
/** Two key presses send a suggestion, which is too few for what can't be taken back. */
const BLOCKED =
  /\b(?:push|pushed|pushing|deploy|deploys|deploying|publish|releases?|delete|deleting|drop|force|reset|rm|wipe|destroy|revoke|rotate)\b/i;

export interface Habits {
  /** Oldest first. */
  examples: { answer: string; reply: string }[];
  often: [reply: string, times: number][];
}

export function suggestPrompt(question: string, answer: string, { examples, often }: Habits): string {
  const rules = [
    "- 2 to 8 words, no quotes, no full stop.",
    examples.length + often.length > 0 &&
      "- What this user said before shows their wording and habits. Do not carry over details\n  from earlier moments that do not fit the current answer.",
    "- If the current answer offers options, pick the one this user would pick.",
    "- Never suggest pushing, deploying, publishing, releasing, deleting or resetting.",
    "- If nothing fits, reply with NONE.",
    "- Reply with the message alone. Do not run any tools.",
  ];
  const frequent = often.map(([reply, times]) => `"${reply}" (${times} times)`).join(", ");
  const paragraphs = [
    "You suggest the next message a user will type to a coding agent.",
    "Read the user's last message and the end of the agent's answer below. First decide what\nthis user most likely wants next, from the current answer. Then write it the way this\nuser writes.",
    ["Rules:", ...rules.filter(Boolean)].join("\n"),
    frequent && `Replies this user sends most often: ${frequent}`,
    examples.length > 0 && "Earlier moments with this user, closest to this one:",
    ...examples.map(
      (example, at) =>
        `${at + 1}. The agent's answer ended:\n${example.answer}\n   This user replied: ${example.reply}`,
    ),
    `User's last message:\n${endOf(question, QUESTION_CHARS) || "(none)"}`,
    `End of the agent's answer:\n${endOf(answer, ANSWER_TAIL_CHARS)}\n`,
  ];
  return paragraphs.filter(Boolean).join("\n\n");
}

/** Empty for a reply that is no suggestion. One that is too long is never shortened. */
export function cleanSuggestion(reply: string): string {
  const text = (reply.trim().split("\n")[0] ?? "")
    .trim()
    .replace(/^(?:suggestion|reply|(?:next )?message)\s*:\s*/i, "")
    .replace(/^["'`“‘]+/, "")
    .replace(/["'`”’.!]+$/, "")
    .replaceAll(/\s+/g, " ")
    .trim();
  const isShort = text.length <= MAX_CHARS && text.split(" ").length <= MAX_WORDS;
  return isShort && text.toUpperCase() !== "NONE" && !BLOCKED.test(text) ? text : "";
}

function endOf(text: string, length: number): string {
  const whole = text.trim();
  return whole.length > length ? `...${whole.slice(-length)}` : whole;
}
