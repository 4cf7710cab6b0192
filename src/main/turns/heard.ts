/**
 * What the agent's thread knows is noted once the agent has shown that it read the message, and no earlier: a CLI that
 * still starts, fails or is signed out takes the words along. Whatever isn't noted is told with the next message.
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
 * Listens to the CLI's agent itself, since whoever wraps it says words of their own. To be called with the result when
 * the agent has returned.
 */
export function followHearing(
  { chats }: TurnServices,
  { turn, hooks }: TurnRun,
  agent: ChatAgent,
): (result: TurnResult) => void {
  const { address, request, chat, knows, threadKey } = turn;
  // A turn that the CLI began by itself was sent nothing, and a command goes alone.
  let isBriefed = !request.adopt;
  /** A summary has the conversation, and so the chats that it began with. */
  let isSummedUp = false;
  let isHeard = false;
  let isOver = false;
  /** Those of the agent's last run that was heard. */
  let { settings } = turn;

  function told(): ThreadKnowledge["told"] {
    const all = isBriefed ? { ...knows.told, ...hooks.told(), mode: modeTold(settings) } : knows.told;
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
    if (SIGNS.has(event.kind)) settings = turn.settings;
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

/** A thread is told of its mode and access once, and again when they change. */
export function modeTold({ mode, full }: Pick<TurnSettings, "mode" | "full">): string[] {
  return [mode, full ? "full" : ""];
}
