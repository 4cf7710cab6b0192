/**
 * A question that is asked while the agent works goes to a short run of its own, which reads the conversation. Whatever
 * is not a clean answer leaves the message to the agent, so none is lost.
 */

import { zpAgent } from "../../../common/contract/agents.ts";
import type { Answer } from "../../../common/contract/answers.ts";
import type {
  ChatAddress,
  ChatRecord,
  SideAnswer,
  SideReply,
} from "../../../common/contract/records/chat.ts";
import { fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { messageOf, type PageRegistry } from "../../base/page-registry.ts";
import { addressOf, CHAT_GONE, handoverTranscript, wordsWithPastes } from "../../chats/index.ts";
import type { TurnParticipant } from "../participant.ts";
import { chatRedactor } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import { cheapPass } from "./cheap-pass.ts";

const PASS_KIND = "side-answer";
const QUEUE_MARK = "QUEUE_FOR_AGENT";
const TRANSCRIPT_CHARS = 40_000;
/** Some CLIs take ninety seconds, and a late answer is still of use while the agent works. */
const SIDE_TIMEOUT_MS = 180_000;
const MAX_SIDE_ANSWERS = 200;
const MAX_QUESTION_CHARS = 20_000;
const MAX_ANSWER_CHARS = 40_000;
const NOT_SAVED = { ok: false, error: "That answer could not be saved." } as const;

export function sideAnswers({ passes }: TurnServices): TurnParticipant {
  return { name: "side-answers", tabClosed: ({ chatId }) => passes.stop(chatId, PASS_KIND) };
}

export function registerSideAnswerOperations(registry: PageRegistry, services: TurnServices): void {
  const { members } = zpAgent;
  const asking = new Map<string, AbortController>();

  registry.handle(members.chatSideAsk, async (_, payload) => {
    const address = addressOf(payload);
    const askId = textOf(payload.askId);
    const question = textOf(payload.text).trim();
    if (!address.repoPath || !address.chatId || !askId || !question)
      return { ok: false, route: "queue", error: "Nothing to ask." };
    const run = new AbortController();
    asking.set(askId, run);
    try {
      return await ask(services, address, question, run.signal);
    } catch (error) {
      return { ok: true, route: "queue", model: "", error: messageOf(error) };
    } finally {
      if (asking.get(askId) === run) asking.delete(askId);
    }
  });
  registry.handle(members.chatSideCancel, (_, { askId }) => {
    asking.get(askId)?.abort();
    return { ok: true };
  });
  registry.handle(members.chatSideSave, (_, payload) => save(services, addressOf(payload), payload.entry));
}

async function ask(
  services: TurnServices,
  address: ChatAddress,
  question: string,
  stop: AbortSignal,
): Promise<SideReply> {
  const { chats, runtimes, models } = services;
  if (!runtimes.isAnswering(address.chatId)) return { ok: true, route: "send" };
  const chat = chats.readChat(address);
  if (!chat) return { ...CHAT_GONE, route: "queue" };

  const redact = chatRedactor(services, address.repoPath, chat);
  const model = models.labelFor(models.cheapChoiceFor(chat.coderChoiceId));
  const { text } = handoverTranscript(chat, TRANSCRIPT_CHARS, (message, maxChars) =>
    redact(wordsWithPastes(message, chats.readPaste, maxChars)),
  );
  const prompt = sidePrompt(chat, text, question);
  const run = await cheapPass(services, {
    kind: PASS_KIND,
    on: address,
    prompt,
    timeoutMs: SIDE_TIMEOUT_MS,
    stop,
  });
  // Only the last block: one before it may announce the work.
  const reply = run.texts.at(-1)?.trim();
  if (!run.ok || !reply || reply.includes(QUEUE_MARK))
    return { ok: true, route: "queue", model, error: redact(run.error ?? "") };
  return { ok: true, route: "answer", text: redact(reply).slice(0, MAX_ANSWER_CHARS), model, error: "" };
}

async function save(
  services: TurnServices,
  address: ChatAddress,
  given: unknown,
): Promise<Answer<{ sideAnswers: SideAnswer[] }>> {
  const { chats, clock } = services;
  const chat = chats.readChat(address);
  if (!chat) return CHAT_GONE;
  const redact = chatRedactor(services, address.repoPath, chat);
  const { id, question, answer, turnId, model, at, answeredAt } = fieldsOf(given);
  const entry: SideAnswer = {
    id: textOf(id).slice(0, 120),
    question: redact(textOf(question).trim()).slice(0, MAX_QUESTION_CHARS),
    answer: redact(textOf(answer).trim()).slice(0, MAX_ANSWER_CHARS),
    turnId: textOf(turnId).slice(0, 120),
    model: textOf(model).slice(0, 80),
    at: numberOf(at) || clock.now(),
    answeredAt: numberOf(answeredAt) || clock.now(),
  };
  if (!entry.id || !entry.question || !entry.answer) return NOT_SAVED;

  const earlier = chat.sideAnswers ?? [];
  if (earlier.some((kept) => kept.id === entry.id)) return { ok: true, sideAnswers: earlier };
  const sideAnswers = [...earlier, entry].slice(-MAX_SIDE_ANSWERS);
  chats.updateChat(address, { sideAnswers }, { quiet: true });
  return (await chats.flushChat(address)) ? NOT_SAVED : { ok: true, sideAnswers };
}

function sidePrompt(chat: ChatRecord, conversation: string, question: string): string {
  return `Another AI coding agent (${chat.agentName.trim() || "the agent"}) is busy working in the conversation below. The user has sent a new message while it works.
You are not that agent. You cannot use tools, read files, open links or run commands, and you have only the conversation below.

Reply with exactly ${QUEUE_MARK} and nothing else when any of the following is true:
- The message asks for work: to make, change, fix, add, remove, run, build, test, check, write, review or look up something.
- It gives the agent an instruction, a correction or new information for its task.
- Answering needs files, command output, the web or anything else that is not written in the conversation.
- You are not sure that the conversation holds the answer.

Otherwise the message is a question that the conversation already answers. Answer it in plain words, briefly, from what the conversation says.
For a question about progress, say what the agent has done so far and what it is doing now, from its latest steps.
Never invent facts, and do not offer to do anything.

<conversation>
${conversation.trim() || "(empty)"}
</conversation>

<new_message>
${question}
</new_message>`;
}
