/** How the work beside the chats is counted and grouped. */
import type { BackgroundTask, HelperAgentView } from "../../../../common/contract/records/chat-work.ts";

export type TaskItem = BackgroundTask | HelperAgentView;

export interface ChatCard {
  key: string;
  chatId: string;
  projectName: string;
  chatTitle: string;
  running: TaskItem[];
  ended: TaskItem[];
}

export interface Section {
  id: "chat" | "user" | "others" | "ended";
  label: string;
  cards: ChatCard[];
}

const FAILED: readonly string[] = [
  "failed",
  "timed_out",
  "interrupted",
  "verification_failed",
  "stalled",
  "lost",
];

export const hasFailed = ({ running, status }: TaskItem) => !running && FAILED.includes(status);
/** A command that an agent left running counts as a task. */
const isAgent = (item: TaskItem) => item.kind === "agent" && !item.shell;
export const plural = (count: number, word: string) => `${count} ${word}${count === 1 ? "" : "s"}`;

/** Such as ["1 agent", "2 tasks"]. */
export function countsOf(items: TaskItem[]): string[] {
  const agents = items.filter(isAgent).length;
  const tasks = items.length - agents;
  return [agents && plural(agents, "agent"), tasks && plural(tasks, "task")].flatMap((words) => words || []);
}

export function runningLabel(running: TaskItem[]): string {
  return running.some(isAgent) ? countsOf(running).join(" · ") : `${running.length} running`;
}

/** Only the newest item colours the button, and a failure only until it has been seen. */
export function capsuleState(
  items: TaskItem[],
  seenAt: number,
): { tone: "none" | "running" | "failed"; title: string } {
  const startOf = (item: TaskItem) => item.startedAt || item.endedAt;
  const [newest] = items.toSorted(
    (one, other) => startOf(other) - startOf(one) || other.endedAt - one.endedAt,
  );
  const running = items.filter((item) => item.running);
  const failed = newest !== undefined && hasFailed(newest) && newest.endedAt > seenAt;
  const news = [failed && "1 failed", running.length > 0 && runningLabel(running)]
    .filter(Boolean)
    .join(" · ");
  return {
    tone: failed ? "failed" : newest?.running ? "running" : "none",
    title: news ? `${news}. Show tasks` : "Tasks: none running",
  };
}

export function groupByChat(items: TaskItem[], activeChatId: string | null): Section[] {
  const cards = [...Map.groupBy(items, ({ repoPath, chatId }) => `${repoPath}\0${chatId}`)].map(
    ([key, rows]): ChatCard => ({
      key,
      chatId: rows[0]!.chatId,
      projectName: rows[0]!.projectName,
      chatTitle: rows.find((row) => row.chatTitle)?.chatTitle ?? "",
      running: rows
        .filter((row) => row.running)
        .sort(
          (one, other) => Number(isAgent(other)) - Number(isAgent(one)) || one.startedAt - other.startedAt,
        ),
      ended: rows.filter((row) => !row.running).sort((one, other) => other.endedAt - one.endedAt),
    }),
  );
  const others = cards.filter(({ chatId }) => chatId && chatId !== activeChatId);
  const lastStart = ({ running }: ChatCard) => Math.max(...running.map(({ startedAt }) => startedAt));
  const working = others
    .filter(({ running }) => running.length > 0)
    .sort((one, other) => lastStart(other) - lastStart(one));
  const done = others
    .filter(({ running }) => running.length === 0)
    .sort((one, other) => other.ended[0]!.endedAt - one.ended[0]!.endedAt);
  const sections: Section[] = [
    { id: "chat", label: "This chat", cards: cards.filter(({ chatId }) => chatId === activeChatId) },
    { id: "user", label: "Started by you", cards: cards.filter(({ chatId }) => !chatId) },
    { id: "others", label: activeChatId ? "Other chats" : "Running", cards: working },
    { id: "ended", label: "Ended", cards: done },
  ];
  return sections.filter(({ id, cards }) => (id === "chat" ? activeChatId : cards.length > 0));
}
