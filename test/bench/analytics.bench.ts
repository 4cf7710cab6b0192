import { zpAgent } from "../../src/common/contract/agents.ts";
import { createReferences } from "../../src/main/analytics/references.ts";
import { watchOperations } from "../../src/main/analytics/watched-operations.ts";
import { systemClock } from "../../src/main/base/clock.ts";
import type { AnyHandler } from "../../src/main/base/page-registry.ts";
import type { Sender } from "../../src/platform/desktop.ts";
import { withApp } from "../app.ts";
import type { Figure } from "./figures.ts";

const CALLS = 5000;
const ROUNDS = 7;
const MOST_ADDED_MS = 0.05;

/** The running app's own queue and counts take the events, with somebody signed in. */
export async function measure(): Promise<Figure[]> {
  const added = await withApp(async ({ app }) => {
    const parts = { analytics: app.analytics.analytics, clock: systemClock };
    const watch = watchOperations({ ...parts, reference: createReferences(() => "bench") });
    const bare: AnyHandler = async () => ({ ok: true, chat: { coderChoiceId: "claude:claude-opus-4-5" } });
    const watched = watch(zpAgent.members.chatOpen, bare);
    const rounds: number[] = [];
    // The first round is not yet compiled.
    for (let round = 0; round <= ROUNDS; round++) rounds.push((await timeOf(watched)) - (await timeOf(bare)));
    // Other work of the computer can only make a round longer, so the shortest one counts.
    return Math.min(...rounds.slice(1));
  });
  return [
    {
      what: "what counting adds to an operation",
      measured: `${added.toFixed(4)} ms`,
      against: `at most ${MOST_ADDED_MS} ms`,
      holds: added <= MOST_ADDED_MS,
    },
  ];
}

async function timeOf(handler: AnyHandler): Promise<number> {
  const start = performance.now();
  for (let call = 0; call < CALLS; call++)
    await handler({ kind: "dashboard" } as Sender, {
      repoPath: `/code/${call % 20}`,
      chatId: `chat-${call % 50}`,
    });
  return (performance.now() - start) / CALLS;
}
