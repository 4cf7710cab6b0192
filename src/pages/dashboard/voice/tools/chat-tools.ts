/** The tools that read chats, and those that do with a chat what a click can do. */

import type { VoiceHost } from "../../agents/voice/index.ts";
import { needsYes } from "./confirmations.ts";
import { readSchedules } from "./schedules.ts";
import {
  chatNamed,
  chatOrScreen,
  cut,
  findIn,
  namesIn,
  numberIn,
  refuse,
  type Tool,
  type ToolCall,
  withoutId,
} from "./tool-call.ts";

const MESSAGE_CHARS = 1200;
const READ_CHARS = 4000;
const THINK_CHATS = 4;
const THINK_EXCHANGES = 3;
const THINK_LISTED = 20;

/** Notes that a message was sent to a chat, so that Wren is told the reply. */
export type TrackReply = (chatId: string, message: string) => void;

export function chatTools(track: TrackReply): Record<string, Tool> {
  return {
    list_chats: ({ host }) => ({ ok: true, chats: host.listChats().map(withoutId) }),

    async needs_me({ host }) {
      const chats = host.listChats();
      const those = (status: string) =>
        chats
          .filter((chat) => chat.status === status)
          .map(({ name, project, lastLine, question, minutesSinceLast }) => ({
            name,
            project,
            lastLine,
            question,
            minutesAgo: minutesSinceLast,
          }));
      const schedules = await readSchedules();
      return {
        ok: true,
        waitingOnYou: those("waiting"),
        errors: those("error"),
        finishedUnread: those("unread"),
        working: those("working"),
        runningNow: host.runningChats().length,
        schedules: schedules.ok ? schedules.rows.filter(({ needsYou }) => needsYou).map(withoutId) : [],
      };
    },

    running_agents({ host }) {
      const agents = host.runningChats().map(withoutId);
      return { ok: true, count: agents.length, agents };
    },

    read_chat: onChat((call, { id }) => readFor(call.host, id, numberIn(call.args, "exchanges"))),

    async open_chat(call) {
      const found = chatNamed(call, call.text("chat"));
      if (!found.ok) return found;
      return { ...(await call.host.openChat(found.chat.id)), chat: found.chat.name };
    },

    send_to_chat: onChat(async ({ host, text }, { id, name }) => {
      const message = text("message");
      const sent = await host.sendToChat(id, message);
      if (sent.ok) track(id, message);
      return { ...sent, chat: name };
    }),

    async stop_chat(call) {
      const found = chatNamed(call, call.text("chat"));
      if (!found.ok) return found;
      return { ...(await call.host.stopChat(found.chat.id)), chat: found.chat.name };
    },

    close_chat: onChat(async (call, { id, name }) => {
      const isWorking = call.host.runningChats().some((chat) => chat.id === id);
      if (isWorking && !isAgreed(call, "close", id))
        return needsYes("It is working. It finishes its work, and its tab closes. Ask the user first.", {
          chat: name,
        });
      return { ...(await call.host.closeChat(id)), chat: name };
    }),

    close_other_chats: onChat(async (call, { id, name }) => {
      const { host } = call;
      if (!host.tabOpen(id)) return refuse("That chat has no tab open here. Open it first.", { chat: name });
      const working = host.runningChats().filter((chat) => chat.id !== id && host.tabOpen(chat.id));
      if (working.length > 0 && !isAgreed(call, "close_others", id))
        return needsYes(
          "Some of them are working. They finish their work, and their tabs close. Ask the user first.",
          { kept: name, working: working.map((chat) => chat.name) },
        );
      return { ...(await host.closeOtherChats(id)), kept: name };
    }),

    delete_chat: onChat(async (call, { id, name }) => {
      const { host, talk, confirmations } = call;
      const isHeard = confirmations.heardDelete(id, host.listChats(), call.text("chat") !== "", talk);
      if (!isHeard && !isAgreed(call, "delete", id))
        return needsYes("Deleting cannot be undone. Ask the user to confirm.", {
          chat: name,
          say: `Delete ${name}? It cannot be undone.`,
        });
      const answer = await host.deleteChat(id);
      return { ...answer, chat: name, deleted: answer.ok };
    }),

    async reopen_chat({ host }) {
      const answer = await host.reopenChat();
      return answer.ok ? { ok: true, chat: answer.name } : answer;
    },

    async new_chat({ host, text }) {
      const words = text("project");
      const found = words ? findIn(host.projects(), words, "project") : null;
      if (found && !found.ok) return found;
      const message = text("message");
      const made = await host.newChat(found?.chat.id ?? "", message);
      const project = found?.chat.name ?? "the project on screen";
      if (!made.ok) return { ...made, project, chat: "" };
      if (message) track(made.chatId, message);
      return { ok: true, project, chat: host.chatName(made.chatId) };
    },

    async think(call) {
      const { host, args, text } = call;
      const named = namesIn(args, "chats")
        .slice(0, THINK_CHATS)
        .map((words) => chatNamed(call, words));
      const found = named.flatMap((match) => (match.ok ? match.chat.id : []));
      const onScreen = host.screenChatId();
      const ids = found.length > 0 || !onScreen ? found : [onScreen];
      const told = await Promise.all(ids.map((id) => chatForThinking(host, id)));
      const listed = host.listChats().slice(0, THINK_LISTED);
      const lines = listed.map(
        ({ name, project, status, lastLine }) =>
          `- ${name} [${project}] ${status}${lastLine ? `: ${lastLine}` : ""}`,
      );
      const context = [...told.filter(Boolean), ["All chats, newest first:", ...lines].join("\n")];
      return window.zpVoice.think(text("question"), context.join("\n\n"));
    },

    fork_chat: onChat(async ({ host }, { id, name }) => {
      const fork = await host.forkChat(id);
      return fork.ok ? { ok: true, forkedFrom: name, chat: fork.name } : { ...fork, forkedFrom: name };
    }),

    async side_by_side(call) {
      const { host, args, text } = call;
      if (text("action") === "close") return host.closeSplit();
      const words = namesIn(args, "chats").slice(0, 2);
      if (words.length === 0) return refuse("Which chats? Ask the user.");
      const chats: { id: string; name: string }[] = [];
      for (const said of words) {
        const found = chatNamed(call, said);
        if (!found.ok) return found;
        chats.push(found.chat);
      }
      if (chats.length === 1) {
        const id = host.screenChatId();
        if (!id) return refuse("No chat is on screen to put it beside. Ask for both chats.");
        chats.unshift({ id, name: host.chatName(id) });
      }
      const [first, second] = chats as [(typeof chats)[0], (typeof chats)[0]];
      if (first.id === second.id) return refuse("Those are the same chat.");
      return { ...(await host.sideBySide(first.id, second.id)), chats: chats.map(({ name }) => name) };
    },

    copy: onChat(async ({ host, text }, { id, name }) => ({
      ...(await host.copyChat(id, text("what"))),
      chat: name,
    })),
  };
}

/** Makes a tool that acts on the named chat, or on the one on screen if none is named. */
export function onChat(
  act: (call: ToolCall, chat: { id: string; name: string }) => object | Promise<object>,
): Tool {
  return (call) => {
    const found = chatOrScreen(call);
    return found.ok ? act(call, found.chat) : found;
  };
}

export function isAgreed({ confirmations, args, talk }: ToolCall, action: string, key: string): boolean {
  return confirmations.allows(action, key, args.confirmed === true, talk);
}

/** Reads the newest messages that fit. The oldest of them comes first. */
async function readFor(host: VoiceHost, chatId: string, exchanges = 1) {
  const read = await host.readChat(chatId, exchanges);
  if (!read.ok) return read;
  const messages: { role: string; text: string }[] = [];
  let room = READ_CHARS;
  for (const { role, text } of read.messages.toReversed()) {
    if (room <= 0) break;
    const told = cut(text, Math.min(MESSAGE_CHARS, room));
    messages.unshift({ role, text: told });
    room -= told.length;
  }
  const { name, status, working } = read;
  return { ok: true, name, status, working, messages } as const;
}

async function chatForThinking(host: VoiceHost, chatId: string): Promise<string> {
  const read = await readFor(host, chatId, THINK_EXCHANGES);
  if (!read.ok) return "";
  const lines = read.messages.map(({ role, text }) => `${role}: ${text}`);
  return [`Chat "${read.name}" (${read.status}):`, ...lines].join("\n");
}
