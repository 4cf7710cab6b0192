import type { Page } from "../../src/platform/desktop.ts";

const SEND = `(async () => {
  const { promise: ended, resolve } = Promise.withResolvers();
  let firstWord;
  const stop = zpAgent.onChatEvent(({ kind }) => {
    if (kind === "delta") firstWord ??= performance.now();
    if (kind === "turn-end") resolve();
  });
  const sent = performance.now();
  document.getElementById("agentComposerInput").value = "go on";
  document.getElementById("agentComposer").requestSubmit();
  await ended;
  stop();
  return firstWord - sent;
})()`;

/** Sends a message in the chat on screen. Returns the time to the agent's first word, once the turn is over. */
export async function firstWord(page: Page): Promise<number> {
  return (await page.run(SEND)) as number;
}
