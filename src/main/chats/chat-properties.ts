/** What a chat, or the chats of a project, have spent, and on which models. */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatProperties, ProjectProperties } from "../../common/contract/records/usage.ts";
import { NEW_CHAT } from "../../common/rules/chats/agent-chat-name.ts";
import { numberOf, textOf } from "../../common/rules/loose-json.ts";
import { addUsage } from "./chat-context-figures.ts";

type Share = ProjectProperties["models"][number];

/** Takes one chat at a time, so that a large project's chats needn't all be in memory. */
export function createPropertiesSum() {
  const sums = { chats: 0, answers: 0, input: 0, output: 0, cacheRead: 0, oldReviews: 0, lastActiveAt: 0 };
  const shares = new Map<string, Share>();

  function add(chat: ChatRecord): void {
    sums.chats++;
    sums.lastActiveAt = Math.max(sums.lastActiveAt, chat.updatedAt, numberOf(chat.messages.at(-1)?.at));
    const inThisChat = new Set<Share>();
    for (const message of chat.messages) {
      if (message.kind !== "meta" && message.kind !== "review") continue;
      if (message.kind === "meta") sums.answers++;
      else if (!message.usage && (message.review || message.ending)) sums.oldReviews++;

      const { input, output, cacheRead } = addUsage(message.usage);
      if (input + output === 0) continue;
      sums.input += input;
      sums.output += output;
      sums.cacheRead += Math.min(cacheRead, input);
      const share = shareOf({
        role: message.kind === "review" ? "Reviewer" : "Agent",
        cli: textOf(message.model?.cli).trim(),
        label: textOf(message.model?.label).trim() || "Unknown model",
      });
      share.input += input;
      share.output += output;
      share.total += input + output;
      inThisChat.add(share);
    }
    for (const share of inThisChat) share.chats++;
  }

  function shareOf(model: Pick<Share, "role" | "cli" | "label">): Share {
    const key = JSON.stringify(model);
    const share = shares.get(key) ?? { ...model, input: 0, output: 0, total: 0, pct: 0, chats: 0 };
    shares.set(key, share);
    return share;
  }

  function result(): Omit<ProjectProperties, "unread"> {
    const total = sums.input + sums.output;
    const models = [...shares.values()].sort((one, other) => other.total - one.total);
    return { ...sums, total, models: withWholePercents(models, total) };
  }

  return { add, result };
}

export function chatProperties(chat: ChatRecord): ChatProperties {
  const sum = createPropertiesSum();
  sum.add(chat);
  const { chats, lastActiveAt, models, ...sums } = sum.result();
  return {
    ...sums,
    title: chat.title || NEW_CHAT,
    startedAt: chat.createdAt || (chat.messages.find(({ at }) => at > 0)?.at ?? 0),
    models: models.map(({ chats, ...share }) => share),
  };
}

/** Gives each share a whole percent, 100 in all: what rounding down leaves goes to the largest remainders. */
function withWholePercents(shares: Share[], total: number): Share[] {
  const rounded = shares.map((share) => ({ ...share, pct: Math.floor((share.total * 100) / total) }));
  const remainder = (share: Share) => (share.total * 100) % total;
  const left = rounded.reduce((rest, { pct }) => rest - pct, 100);
  for (const share of rounded.toSorted((one, other) => remainder(other) - remainder(one)).slice(0, left))
    share.pct++;
  return rounded;
}
