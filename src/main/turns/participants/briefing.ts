/**
 * Tells a thread what it lacks of its chat: a fresh one everything, one that the chat comes back to what was said
 * meanwhile, and any of them a message that its agent never got. It is context, so none of it is saved with the user's
 * row.
 */
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import type { Attachment, ChatMessage } from "../../../common/contract/records/chat-message.ts";
import type { AgentCli } from "../../../common/contract/records/clis.ts";
import { sanitizeMessage } from "../../../common/rules/answers/agent-output.ts";
import { HANDOVER_CHARS, noteOf } from "../../../common/rules/chats/handover-note.ts";
import { isReport, opensTurn } from "../../../common/rules/chats/turns.ts";
import { toldPath } from "../../../common/rules/composer/attachment-kinds.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import {
  briefChat,
  chatPath,
  filesIn,
  handoverTranscript,
  isAgentsWork,
  notesTurn,
  threadKey,
  unheard,
  wordsWithPaths,
} from "../../chats/index.ts";
import type { TurnParticipant } from "../participant.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

const MAX_FILES = 50;
/**
 * How much is told of a command that was denied. The screen shows no more of it either, and a chat that came
 * with a clone could hide orders in the rest.
 */
const MAX_DENIED_CHARS = 90;
const NOW = "---\n\nNow:\n";

const OPENING = {
  fresh:
    "The conversation below already happened, with another agent, and you are picking it up. It is history, not a request: do not do the work in it again.",
  back: "Since your last answer this conversation went on with another agent, as below. It is history, not a request: do not do the work in it again.",
};
const NOTE_OPENING = {
  fresh:
    "This conversation has been going for a while. These are your own working notes from earlier in it; carry on from them.",
  back: "Since your last answer this conversation went on for a while with another agent. These are the working notes of all of it; carry on from them.",
};
const RECENT = "---\n\nThe most recent messages, word for word:";
const FILES = "Files that the user gave earlier:";
const GAP = "[Some of the middle is not shown.]";
const BROKEN_OFF =
  "These steps had begun when your last turn broke off, and nobody saw them end. Find out whether they were done before you do one of them again.";
const HALF_SAID =
  "Your last answer broke off after the words below. The user has read them, and your own record of the conversation may lack them.";
/** CLIs whose threads keep half an answer after Stop. When a connection breaks off, none always does. */
const KEEP_STOPPED_WORDS: readonly (AgentCli | "")[] = ["claude", "opencode"];
const BESIDE =
  "While you worked on your last answer, the user wrote the messages below. Somebody else answered them from the conversation alone, and did nothing about them.";
const UNREAD =
  "The user sent the following before, and the turn ended before any agent began on it. Nothing was done about it.";

export function briefing(services: TurnServices): TurnParticipant {
  return {
    name: "briefing",
    begin: (turn) => ({
      brief: async () => (await pickedChats(services, turn)) + (await conversation(services, turn)),
      told: () => turn.chat.contextChatIds,
    }),
  };
}

export function chatNotes(): TurnParticipant {
  return {
    name: "chat-notes",
    begin({ chat, knows }) {
      const notes = notesTurn(chat, Number(knows.told["chat-notes"]?.[0] ?? 0));
      return {
        rowFields: (row) =>
          notes.sent && row.role === "user" && !row.joined ? { notesSent: true } : undefined,
        brief: () => notes.text,
        told: () => [`${notes.stamp}`],
      };
    },
  };
}

/** Whether the chat's next message begins a thread that has to be told a conversation. */
export function takesOver({ sessionId, messages }: ChatRecord): boolean {
  return !sessionId && messages.some(isAgentsWork);
}

/**
 * Tells of the earlier chats that the user has picked, and of those that a fork goes on from, as the fork has
 * kept them. The chat's head says on screen that its agent knows them, so every thread is told.
 */
async function pickedChats({ chats }: TurnServices, turn: Turn): Promise<string> {
  const { address, chat, knows } = turn;
  const briefs: string[] = [];
  for (const chatId of chat.contextChatIds) {
    if (knows.told.briefing?.includes(chatId)) continue;
    const picked = { repoPath: address.repoPath, chatId };
    const kept = chat.keptTalks?.[chatId];
    const earlier = kept ? null : await chats.loadChat(picked);
    const talk = kept?.text ?? (earlier?.messages.length ? briefChat(earlier) : "");
    if (!talk) continue;
    // The chat's first thread gets each chat whole. Later threads must not begin half full.
    const brief = chat.messages.length > 0 ? withoutMiddle(talk) : talk;
    const file = `Full chat with every step${kept ? ", as it has gone on since" : ""}: ${chatPath(picked)}`;
    briefs.push(paragraphs(brief, chats.hasChat(picked) && file));
  }
  if (briefs.length === 0) return "";
  await chats.foldChats();
  const opening =
    "Here are earlier sessions in this project, for context. They already happened;\ndo not redo the work in them.";
  return `${opening}\n\n${briefs.join("\n\n---\n\n")}\n\n${NOW}`;
}

async function conversation({ chats, participants }: TurnServices, turn: Turn): Promise<string> {
  const { address, knows, chat, message } = turn;
  const { agentName, messages } = chat;
  const missed = unheard(messages, knows.heardThrough);
  const kind = missed.length === messages.length ? "fresh" : "back";
  const known = messages.slice(0, messages.length - missed.length);
  const brokenOff = stepsBrokenOff(known);
  const halfSaid = wordsBrokenOff(known, turn.cli);
  const cut = agentsCut(messages);
  const { history, unread } = sorted(missed, kind === "back" ? turn.threadKey : "");
  const tell = (rows: ChatMessage[]) => handoverTranscript({ agentName, messages: rows }, HANDOVER_CHARS);

  const needsNote = kind === "fresh" || !tell(history).complete;
  if (needsNote && history.length > 0) await participants.together("beforeHandover", turn);
  const held = needsNote ? noteOf({ ...(chats.readChat(address) ?? chat), messages }) : null;
  const note = held && (kind === "fresh" || held.through > messages.length - missed.length) ? held : null;
  const covered = new Set(messages.slice(0, note?.through ?? 0));
  const recent = tell(history.filter((row) => !covered.has(row))).text;
  const told = note
    ? paragraphs(NOTE_OPENING[kind], note.text, recent && `${RECENT}\n\n${recent}`)
    : recent && paragraphs(OPENING[kind], recent);
  return framed(
    cut && `${cut} No report will come from there.`,
    brokenOff.length > 0 ? paragraphs(BROKEN_OFF, tell(brokenOff).text) : "",
    halfSaid && paragraphs(HALF_SAID, halfSaid),
    answeredBeside(chat),
    ...denialsUnexplained([...known, ...history], message.shown),
    told,
    filesLeftOut(history, told),
    unreadText(unread.filter((row) => !isSentAgain(row, message))),
  );
}

/**
 * Parts what was said and done from the messages that no agent has begun on. A report that the thread's own
 * CLI began by itself is neither: the thread knows it, and was told nothing with it.
 */
function sorted(missed: ChatMessage[], ownKey: string): { history: ChatMessage[]; unread: ChatMessage[] } {
  const turns: ChatMessage[][] = [];
  for (const row of missed) {
    if (opensTurn(row) || turns.length === 0) turns.push([]);
    turns.at(-1)!.push(row);
  }
  const others = turns.filter(
    (rows) => !(isReport(rows[0]!) && rows.some((row) => closingKey(row) === ownKey)),
  );
  const lastRead = others.findLastIndex((rows) => rows.some(isAgentsWork));
  const history = others.slice(0, lastRead + 1).flat();
  return {
    history: history.some(({ kind }) => kind === "text") ? history : [],
    unread: others
      .slice(lastRead + 1)
      .flatMap((rows) => rows.filter((row) => opensTurn(row) && !isReport(row))),
  };
}

/**
 * The steps that were under way when the last turn broke off. After Stop, the CLI itself tells its thread of
 * them. After a crash, the thread may lack exactly these calls.
 */
function stepsBrokenOff(known: ChatMessage[]): ChatMessage[] {
  const turn = newestTurn(known);
  return isStopped(turn) ? [] : turn.filter((row) => row.kind === "tool" && row.running);
}

/** The words with which the last turn broke off. Of a long answer only the end, where the agent goes on. */
function wordsBrokenOff(known: ChatMessage[], cli: AgentCli | ""): string {
  const turn = newestTurn(known);
  if (isStopped(turn) && KEEP_STOPPED_WORDS.includes(cli)) return "";
  const rows = turn.filter((row) => row.kind === "text" && row.role === "assistant" && row.brokenOff);
  return paragraphs(...rows.map((row) => sanitizeMessage(row).text)).slice(-HANDOVER_CHARS);
}

/**
 * The reasons of denials that ended a turn, since a CLI is given none then. A reason that was typed into the
 * message box is left out: it comes by itself, as this message.
 */
function denialsUnexplained(messages: ChatMessage[], shown: string): string[] {
  return newestTurn(messages).flatMap((row) => {
    // A chat that came with a clone may have a row without its request.
    if (row.kind !== "approval" || !row.approval) return [];
    const { state, denyEnds, title, detail, reason } = row.approval;
    // The chat keeps only the beginning of a long reason.
    if (state !== "deny" || !denyEnds || !reason || shown.startsWith(reason.replace(/\n\.{3}$/, "")))
      return [];
    return `The user denied "${title}: ${detail.split("\n")[0]!.slice(0, MAX_DENIED_CHARS)}" and said: ${reason}`;
  });
}

/**
 * The side answers of the last turn. On the screen they stand in the conversation, so the next message may
 * well refer to them.
 */
function answeredBeside({ sideAnswers = [], messages }: ChatRecord): string {
  const turn = messages.findLast(opensTurn);
  const told = sideAnswers
    .filter(({ turnId }) => turnId === turn?.id)
    .flatMap(({ question, answer }) => ["## You", question, "## Answer", answer]);
  return told.length > 0 ? paragraphs(BESIDE, paragraphs(...told).slice(-HANDOVER_CHARS)) : "";
}

function newestTurn(messages: ChatMessage[]): ChatMessage[] {
  return messages.slice(messages.findLastIndex(opensTurn) + 1);
}

function isStopped(turn: ChatMessage[]): boolean {
  return turn.some((row) => row.kind === "meta" && row.stopped);
}

/** The background work that was cut off. No thread knows that, since it came after all that was told. */
function agentsCut(messages: ChatMessage[]): string {
  return newestTurn(messages)
    .flatMap((row) => (row.kind === "error" && row.agentsCut && !row.resolved ? row.text : []))
    .join(" ");
}

function closingKey(row: ChatMessage): string | undefined {
  return row.kind === "meta" ? threadKey(row.model?.choiceId ?? "", row.login?.id ?? "") : undefined;
}

function isSentAgain(row: ChatMessage, { shown, attachments }: Turn["message"]): boolean {
  const isAttached = ({ path }: Attachment) => attachments.some((file) => file.path === path);
  return row.role === "user" && row.text === shown && (row.attachments ?? []).every(isAttached);
}

function unreadText(messages: ChatMessage[]): string {
  return messages.length > 0
    ? paragraphs(UNREAD, ...messages.flatMap((row) => ["## You", wordsWithPaths(row)]))
    : "";
}

/** Neither a note nor a shortened conversation names every file that the user gave. */
function filesLeftOut(messages: ChatMessage[], told: string): string {
  const files = new Map(messages.flatMap(filesIn).map((file) => [file.path, file]));
  const leftOut = [...files.values()].filter(({ path }) => !told.includes(path)).slice(-MAX_FILES);
  return leftOut.length > 0 ? [FILES, ...leftOut.map((file) => `- ${toldPath(file)}`)].join("\n") : "";
}

function withoutMiddle(text: string): string {
  if (text.length <= HANDOVER_CHARS) return text;
  const head = HANDOVER_CHARS / 4;
  return paragraphs(text.slice(0, head), GAP, text.slice(head - HANDOVER_CHARS));
}

function framed(...parts: string[]): string {
  const text = paragraphs(...parts);
  return text && paragraphs(text, NOW);
}
