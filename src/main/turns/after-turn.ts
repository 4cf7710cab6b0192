/** What follows a turn. None of it keeps the next message waiting. */
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { prewarmChat } from "./launch/prewarm.ts";
import type { TurnEnd } from "./participant.ts";
import type { TurnRunner } from "./participant-runner.ts";
import { closeIfIdle } from "./running/agent-chat-processes.ts";
import type { TurnServices } from "./turn-services.ts";

export function runAfterTurn(
  services: TurnServices,
  address: ChatAddress,
  hooks: TurnRunner,
  end: TurnEnd,
): void {
  const { chats, runtimes } = services;
  const { chatId } = address;
  const isLetGo = () => runtimes.isQuitting || runtimes.closed.has(chatId);
  if (isLetGo()) {
    hooks.release();
    return;
  }

  // Stop kills agy's process, so a new one is started ahead for the next message.
  if (end.result.outcome === "stopped" && cliOf(chats.readChat(address)?.coderChoiceId ?? "") === "agy")
    prewarmChat(services, address, { force: true });

  async function chain(): Promise<void> {
    for await (const _ of hooks.oneByOne("afterTurn", end)) if (isLetGo()) return;
  }
  void runtimes
    .afterTurnWork(chatId, () => Promise.all([chain(), hooks.together("inBackground", end)]))
    .finally(() => {
      hooks.release();
      closeIfIdle(services, chatId);
    });
}
