/** A chat's turns: one message from the send to its end, and what runs beside it. */
import type { PageRegistry } from "../../base/page-registry.ts";
import { ChatPasses } from "./running/chat-passes.ts";
import { ChatRuntimes } from "./running/chat-runtimes.ts";
import { createSummaries } from "./running/chat-summary.ts";
import { registerTurnOperations } from "./turn-operations.ts";
import type { TurnParts, TurnServices } from "./turn-services.ts";

export type { ChatAgent, ChatEngine } from "./launch/chat-agent.ts";
export { noAids, type TurnAids } from "./turn-aids.ts";
export type { TurnSwitch } from "./turn-services.ts";

export function createTurns(parts: TurnParts) {
  const runtimes = new ChatRuntimes(parts.sendChatEvent);
  const passes = new ChatPasses(parts.engine);
  const services: TurnServices = { ...parts, runtimes, passes };
  return {
    registerOperations: (registry: PageRegistry) => registerTurnOperations(registry, services),
    summaryOf: createSummaries(services),
    /** 0 for a chat that is idle. */
    startedAt: (chatId: string) => runtimes.runtimeOf(chatId)?.startedAt ?? 0,
    count: () => runtimes.answering().length,
    /** For good. Resolves when every turn has ended and saved its last rows. */
    stopAll(): Promise<void> {
      passes.stopAll();
      return runtimes.quit();
    },
  };
}
