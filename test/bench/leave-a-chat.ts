/** Leaves one chat with an answer: what most people's app comes back to. */
import type { Computer } from "../app.ts";
import { CONVERSATION, visitAgents } from "../journeys/visitor.ts";

export async function leaveAChat(computer: Computer): Promise<void> {
  const open = await computer.open();
  const visitor = await visitAgents(open);
  await visitor.fill("Hello");
  await visitor.sees(`${CONVERSATION} .agent-turn-footer`);
  await open.quit();
}
