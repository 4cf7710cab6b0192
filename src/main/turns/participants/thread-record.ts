/**
 * The app has a chat on disk before it goes on, and no CLI does that with its own record. So after a power cut, or in a
 * home folder that was restored, the CLI may have forgotten what the chat shows. Then its thread counts as lost.
 */
import type { ChatAddress, ChatRecord } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { threadSize } from "../../base/cli-logs/thread-size.ts";
import { withoutThread } from "../../chats/index.ts";
import { resumeLine } from "../agent-turn-log.ts";
import { chatFolder } from "../launch/run-env.ts";
import type { TurnParticipant } from "../participant.ts";
import type { TurnServices } from "../turn-services.ts";

const NAME = "thread-record";

/** Notes how much the CLI has recorded, beside what its thread knows. */
export function threadRecord(services: TurnServices): TurnParticipant {
  return {
    name: NAME,
    begin: ({ address, threadKey }) => ({
      told() {
        const chat = services.chats.readChat(address);
        const isOnThread = chat && services.chats.currentKey(chat) === threadKey;
        const size = isOnThread ? recorded(services, address, chat) : 0;
        return size > 0 ? [`${size}`] : [];
      },
    }),
  };
}

/** The chat, without its thread when the CLI has less of that than it had. */
export function withWholeThread(services: TurnServices, address: ChatAddress, chat: ChatRecord): ChatRecord {
  const { chats, log } = services;
  const had = Number(chat.sessionId && chats.threadKnowledge(chat).told[NAME]?.[0]) || 0;
  const has = had && recorded(services, address, chat, had);
  if (has === 0 || has >= had) return chat;
  log(resumeLine({ chatId: address.chatId, reason: "session-lost", attempt: 1 }));
  return chats.updateChat(address, withoutThread(chat, chats.currentKey(chat))) ?? chat;
}

function recorded(
  services: TurnServices,
  { repoPath }: ChatAddress,
  chat: ChatRecord,
  before?: number,
): number {
  const { chats, profiles, shell } = services;
  const cli = cliOf(chat.coderChoiceId);
  const thread = {
    cli,
    sessionId: chat.sessionId,
    cwd: chatFolder(services, repoPath, chat),
    env: shell.runEnv(profiles.envFor(cli, chats.threadLoginOf(chat))),
  };
  return threadSize(thread, before);
}
