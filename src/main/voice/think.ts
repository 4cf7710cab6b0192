/** A hard question, answered by a stronger text model, for Wren to say aloud. */
import type { Answer } from "../../common/contract/answers.ts";
import { type Fields, fieldsOf, parseJson, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { sentenceOf } from "../../common/rules/plain-error.ts";
import { withoutTokens } from "../../common/rules/reports/scrubbing.ts";
import { errorOf, type OpenAi, UNREACHABLE } from "./openai.ts";

export const THINK_MODEL = "gpt-6.1-terra";

const THINK_MS = 60_000;
const QUESTION_CHARS = 2000;
const CONTEXT_CHARS = 24_000;
const MAX_TOKENS = 600;
const THINK_INSTRUCTIONS =
  "You help a voice assistant inside Tamsel, an app that runs coding agent chats. Answer the question from the chat text given. Your answer is read aloud: plain sentences, no code, no lists longer than three items, at most about 80 words. If the text does not hold the answer, say what is missing.";

export interface ThinkParts {
  openAi: OpenAi;
  key: string;
  /** Called with the usage of every answer, since a failed one may have cost something too. */
  spent(usage: Fields): void;
}

export async function think(
  asked: { question?: unknown; context?: unknown },
  { openAi, key, spent }: ThinkParts,
): Promise<Answer<{ answer: string }>> {
  if (!key) return { ok: false, error: "No OpenAI key is saved." };
  const question = textOf(asked.question).trim().slice(0, QUESTION_CHARS);
  if (!question) return { ok: false, error: "No question to think about." };
  const context = withoutTokens(textOf(asked.context).slice(0, CONTEXT_CHARS)) || "(nothing)";
  const body = {
    model: THINK_MODEL,
    instructions: THINK_INSTRUCTIONS,
    input: `Question: ${question}\n\nWhat Tamsel shows about the chats:\n${context}`,
    max_output_tokens: MAX_TOKENS,
  };
  try {
    const reply = await openAi.post("/v1/responses", {
      token: key,
      type: "application/json",
      body: JSON.stringify(body),
      timeoutMs: THINK_MS,
    });
    const { usage, output } = fieldsOf(parseJson(reply.text));
    if (usage) spent(fieldsOf(usage));
    if (!reply.ok) return { ok: false, error: errorOf(reply) };
    const answer = wordsOf(output);
    return answer ? { ok: true, answer } : { ok: false, error: "The thinking model gave no answer." };
  } catch (error) {
    return { ok: false, error: sentenceOf(error, UNREACHABLE) };
  }
}

function wordsOf(output: unknown): string {
  return recordsOf(output)
    .filter(({ type }) => type === "message")
    .flatMap(({ content }) => recordsOf(content))
    .filter(({ type }) => type === "output_text")
    .map(({ text }) => textOf(text))
    .join("\n")
    .trim();
}
