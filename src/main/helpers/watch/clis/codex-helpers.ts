/**
 * Each Codex helper is a thread of its own, which outlives its parent's turn and carries its steps, its tokens and its
 * words. How the parent's thread tells of one depends on the model: by the calls that start, await and close it, or by
 * notes that also mark its end. Codex never begins a turn to report on one. But the agent that started it is given its
 * answer with the next request of the turn that it is in, whether it waits for that or not.
 */
import { shortName } from "../../../../common/rules/helpers/task-label.ts";
import { type Fields, fieldsOf, listOf, numberOf, textOf } from "../../../../common/rules/loose-json.ts";
import { lineForShell } from "../../../../common/rules/rights/shell-commands.ts";
import { type Follow, refused, STOP_TIMEOUT_MS } from "../follower.ts";
import type { HelperEnding } from "../watched-helper.ts";

const ASKED_TO_CHARS = 2000;
/** Of what a command has printed. Why it failed stands at the end. */
const OUTPUT_CHARS = 2000;
/** A shell answers with a higher code when a signal has ended its command. */
const LARGEST_OWN_CODE = 128;
const CHANGE_OF_FOLDER = /^cd (?:"[^"]*"|'[^']*'|\S+) && /;

export const followCodex: Follow = ({ table, onCut }) => {
  /** Each helper's turn, which a stop has to name. */
  const turnIds = new Map<string, string>();
  const stoppedByUser = new Set<string>();
  /** The helpers that were started by a call. Only their own thread tells when they are done. */
  const called = new Set<string>();
  /** Helpers whose answer the main agent has already, which may be a moment before their own turn ends. */
  const heard = new Set<string>();
  /** For each helper, the thread that started it. */
  const parents = new Map<string, string>();
  /** Helpers that ended before a reply of their parent was over. Its next request, if any, tells of them. */
  const toldNext = new Set<string>();
  /** The main agent's commands that run, by their ids. */
  const commands = new Map<string, Fields>();
  /** The threads in which a turn runs, other than those of helpers. */
  const inTurn = new Set<string>();

  function end(threadId: string, status: HelperEnding): void {
    const answer = table.helpers.get(threadId)?.answer;
    const wasStopped = stoppedByUser.delete(threadId) && status !== "completed";
    const isNews = !heard.delete(threadId) && !wasStopped;
    if (table.isRunning(threadId)) table.end(threadId, status, { answer, reporter: isNews ? "app" : "none" });
  }

  function endedUnder(parent: string) {
    return table.reports.waitingFor("app").filter(({ taskId }) => parents.get(taskId) === parent);
  }

  /**
   * Notices which ended helpers a parent has been told of. Its tokens are reported after each reply and that
   * reply's calls, right before the next request.
   */
  function readParent(threadId: string, method: unknown, { type }: Fields): void {
    const ended = endedUnder(threadId);
    if (method === "thread/tokenUsage/updated") for (const { taskId } of ended) toldNext.add(taskId);
    else if (method === "item/started" && type === "agentMessage")
      table.reports.drop(ended.filter(({ taskId }) => toldNext.has(taskId)));
    else if (method === "turn/completed") for (const { taskId } of ended) toldNext.delete(taskId);
  }

  function readCall(caller: string, { id, tool, prompt, receiverThreadIds, agentsStates }: Fields): void {
    const askedTo = textOf(prompt).trim().slice(0, ASKED_TO_CHARS);
    for (const threadId of listOf(receiverThreadIds).map(textOf)) {
      const { status } = fieldsOf(fieldsOf(agentsStates)[threadId]);
      if (tool === "spawnAgent") {
        called.add(threadId);
        parents.set(threadId, caller);
        table.start(threadId, { toolUseId: textOf(id), name: shortName(askedTo), askedTo });
      } else if (tool === "wait" && status !== "running" && status !== "pendingInit") {
        if (table.isRunning(threadId)) heard.add(threadId);
        table.reports.drop(table.reports.waitingFor("app").filter(({ taskId }) => taskId === threadId));
      }
    }
  }

  function readNote(parent: string, { id, kind, agentThreadId, agentPath }: Fields): void {
    const threadId = textOf(agentThreadId);
    if (kind === "started") {
      parents.set(threadId, parent);
      table.start(threadId, { toolUseId: textOf(id), name: textOf(agentPath).split("/").findLast(Boolean) });
    } else if (kind === "completed") end(threadId, "completed");
    else if (/interrupt|cancel|stop/i.test(textOf(kind))) end(threadId, "stopped");
  }

  /** Follows the commands that a turn leaves running. They end with the process, so it must be held for them. */
  function readMain(threadId: string, method: unknown, turn: Fields, item: Fields): void {
    if (method === "turn/started") inTurn.add(threadId);
    if (method === "turn/completed") {
      inTurn.delete(threadId);
      // After an interrupt, the app has Codex end the thread's commands, also those of earlier turns.
      if (turn.status === "interrupted") {
        commands.clear();
        onCut();
      }
      for (const [id, { command }] of commands)
        if (!table.isRunning(id)) table.start(id, { kind: "shell", name: plainLine(command) });
    }
    if (item.type === "commandExecution" && method === "item/started")
      commands.set(textOf(item.id), { ...item, threadId });
  }

  function endCommand(threadId: string, { id: given, exitCode, aggregatedOutput }: Fields): void {
    const id = textOf(given);
    commands.delete(id);
    const code = numberOf(exitCode);
    // The code is negative when Codex has ended the command, as it does after Stop.
    const isStopped = stoppedByUser.delete(id) || code < 0 || code > LARGEST_OWN_CODE;
    const status = isStopped ? "stopped" : exitCode === 0 ? "completed" : "failed";
    const answer = textOf(aggregatedOutput).slice(-OUTPUT_CHARS);
    // Codex tells its agent nothing. One that is at work has waited for the end, or brought it about.
    if (table.isRunning(id))
      table.end(id, status, { answer, reporter: inTurn.has(threadId) ? "none" : "app" });
  }

  function readOwn(threadId: string, method: unknown, params: Fields): void {
    const item = fieldsOf(params.item);
    const turn = fieldsOf(params.turn);
    if (method === "thread/tokenUsage/updated") {
      const figures = tokensIn(fieldsOf(fieldsOf(params.tokenUsage).total));
      // Once a count leaves out cached input, a figure that may include it is ignored: the count would leap.
      const isNew = table.helpers.get(threadId)?.tokenBasis === "new";
      if (figures.tokenBasis || !isNew) table.progress(threadId, figures);
    } else if (method === "turn/started") {
      turnIds.set(threadId, textOf(turn.id));
      if (table.isRunning(threadId)) return;
      stoppedByUser.delete(threadId);
      table.start(threadId, {});
    } else if (method === "item/started") {
      const activity = codexActivity(item);
      const tools = (table.helpers.get(threadId)?.tools ?? 0) + 1;
      if (activity) table.progress(threadId, { tools, activity });
    } else if (method === "item/completed" && item.type === "agentMessage" && item.text) {
      table.say(threadId, textOf(item.text));
    } else if (method === "turn/completed") {
      if (turn.status === "interrupted") end(threadId, "stopped");
      if (turn.status === "failed") end(threadId, "failed");
      if (turn.status === "completed" && called.has(threadId)) end(threadId, "completed");
    }
  }

  return {
    read({ method, params: given }) {
      const params = fieldsOf(given);
      const threadId = textOf(params.threadId);
      const item = fieldsOf(params.item);
      readParent(threadId, method, item);
      if (table.helpers.has(threadId)) readOwn(threadId, method, params);
      else readMain(threadId, method, fieldsOf(params.turn), item);
      if (method !== "item/completed") return;
      if (item.type === "commandExecution") endCommand(threadId, item);
      if (item.type === "collabAgentToolCall") readCall(threadId, item);
      if (item.type === "subAgentActivity") readNote(threadId, item);
    },

    claims: ({ params }) => table.helpers.has(textOf(fieldsOf(params).threadId)),

    async stop({ taskId, kind }, process) {
      const { threadId, processId } = commands.get(taskId) ?? {};
      const turnId = turnIds.get(taskId);
      if (kind === "agent" && !turnId)
        return refused("That agent has not started yet. Try again in a moment.");
      stoppedByUser.add(taskId);
      const request =
        kind === "agent"
          ? { method: "turn/interrupt", params: { threadId: taskId, turnId } }
          : { method: "thread/backgroundTerminals/terminate", params: { threadId, processId } };
      const answer = await process.request(request, STOP_TIMEOUT_MS);
      if (!answer.ok) stoppedByUser.delete(taskId);
      return answer;
    },
  };
};

/** What a step does, in words, or empty for an item that is no step. The row already names the folder. */
export function codexActivity({ type, command, server, tool }: Fields): string {
  switch (type) {
    case "commandExecution":
      return `Running ${plainLine(command)}`;
    case "fileChange":
      return "Editing files";
    case "mcpToolCall":
      return `Using ${[server, tool].map(textOf).filter(Boolean).join(" ") || "a tool"}`;
    case "webSearch":
      return "Searching the web";
    default:
      return "";
  }
}

function plainLine(command: unknown): string {
  return lineForShell(textOf(command)).replace(CHANGE_OF_FOLDER, "");
}

/** Leaves out the cached input where Codex tells it, since a long thread reads that again at each step. */
function tokensIn({ totalTokens, inputTokens, outputTokens, cachedInputTokens: cached }: Fields) {
  const all = numberOf(totalTokens) || numberOf(inputTokens) + numberOf(outputTokens);
  return typeof cached === "number" && cached >= 0
    ? { tokens: Math.max(0, all - cached), tokenBasis: "new" as const }
    : { tokens: all, tokenBasis: undefined };
}
