/** What follows a turn. None of it keeps the next message waiting. */
import type { ChatAddress } from "../../contract/records/chat.ts";
import { cliOf } from "../../rules/agents/agent-clis.ts";
import type { TurnResult } from "../engine/index.ts";
import { prewarmChat } from "./launch/prewarm.ts";
import { maybeTitle } from "./participants/agent-naming.ts";
import { settleClose } from "./running/agent-chat-processes.ts";
import type { TurnServices } from "./turn-services.ts";

export function followTurn(services: TurnServices, address: ChatAddress, result: TurnResult): void {
  const { chats, runtimes, aids } = services;
  const { chatId } = address;
  const isLetGo = () => runtimes.isQuitting || runtimes.closed.has(chatId);
  if (isLetGo()) return;

  // Stop kills agy, which would start cold at the next message.
  if (result.stopped && cliOf(chats.readChat(address)?.coderChoiceId ?? "") === "agy")
    prewarmChat(services, address, { force: true });

  runtimes
    .afterTurnWork(chatId, async () => {
      await maybeTitle(services, address);
      if (result.ok && !isLetGo()) await aids.afterTurn(address);
    })
    .catch((error) => services.reportError("after-turn", error))
    .finally(() => settleClose(services, chatId));
}
