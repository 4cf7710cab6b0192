/**
 * What the agent's thread knows is noted only once the agent has shown that it read the message. Words that
 * were sent to a CLI which fails at its start, or is signed out, are lost. Whatever isn't noted is told with
 * the next message.
 */
import type { ThreadKnowledge } from "../../common/contract/records/chat.ts";
import { isSignOutLine } from "../../common/rules/clis/agent-signed-out.ts";
import { unheard } from "../chats/index.ts";
import type { AgentEvent, TurnResult } from "../engine/index.ts";
import type { ChatAgent, TurnSettings } from "./launch/chat-agent.ts";
import type { TurnRun } from "./turn-end.ts";
import type { TurnServices } from "./turn-services.ts";

const SIGNS: ReadonlySet<AgentEvent["kind"]> = new Set([
  "delta",
  "text",
  "thinking",
  "tool",
  "agent-start",
  "approval",
]);

/**
 * Listens to the CLI's agent itself, because the agents that wrap it say words of their own. Call the
 * returned function with the result when the agent has returned.
 */
export function followHearing(
  { chats }: TurnServices,
  { turn, hooks }: TurnRun,
  agent: ChatAgent,
): (result: TurnResult) => void {
  const { address, request, chat, knows, threadKey } = turn;
  // Whether the agent gets the briefing: not in a turn that its CLI began by itself, nor with a command.
  let isBriefed = !request.adopt;
  /**
   * The CLI has summed up its thread. The summary covers the conversation, and so the earlier chats that it
   * was told of, but nothing else.
   */
  let isSummedUp = false;
  let isHeard = false;
  let isOver = false;

  function told(): ThreadKnowledge["told"] {
    const all = isBriefed ? { ...knows.told, ...hooks.told(), mode: modeTold(turn.settings) } : knows.told;
    return isSummedUp ? { briefing: all.briefing ?? [] } : all;
  }

  function note(): void {
    const knowsAll = isBriefed || unheard(chat.messages, knows.heardThrough).length === 0;
    chats.noteKnowledge(address, threadKey, {
      heardThrough: knowsAll ? turn.userRowId : knows.heardThrough,
      told: told(),
    });
  }

  agent.on("event", (event) => {
    if (event.kind === "command") isBriefed = false;
    if (event.kind === "summed-up") isSummedUp = true;
    if (isHeard || isOver || !SIGNS.has(event.kind)) return;
    if (event.kind === "text" && isSignOutLine(event.text)) return;
    isHeard = true;
    note();
  });
  return (result) => {
    isOver = true;
    if (isHeard || result.ok) note();
  };
}

/**
 * A thread is told of its mode and access once, and again when they change. Older copies of the app noted only the first
 * two words, and told Claude of a change in a way that its session doesn't keep. So their threads are told once more.
 */
export function modeTold({ mode, full }: Pick<TurnSettings, "mode" | "full">): string[] {
  return [mode, full ? "full" : "", "kept"];
}
