/** The usage domain as the dashboard meets it, over the logins and programs of one folder. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { PageObject } from "../../common/contract/operations.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import type { OpenAgents } from "../turns/agents.fixture.ts";
import { createUsage } from "./index.ts";

type Calls = PageObject<typeof zpAgent.members>;

export function usageBeside({ host, rooms }: OpenAgents) {
  const usage = createUsage(host, rooms);
  const calls = callsFrom("dashboard", (registry) => usage.operations?.(registry));

  async function ask<Name extends "usageSummary" | "usageWindows">(
    name: Name,
    payload: Parameters<Calls[Name]>[0],
  ) {
    const answer = await calls.request(zpAgent.members[name].name, payload);
    return answer as Extract<Awaited<ReturnType<Calls[Name]>>, { ok: true }>;
  }

  function close(): void {
    for (const steps of Object.values(usage.quitSteps ?? {})) for (const step of Object.values(steps)) step();
  }

  return { host, usage, ask, close };
}

/** A turn's closing row, as a chat file holds it. */
export function spent(at: number, input: number, output = 0, more: object = {}) {
  const model = { choiceId: "claude:opus", label: "Opus", cli: "Claude Code" };
  return { role: "assistant", kind: "meta", at, usage: { input, output }, durationMs: 1000, model, ...more };
}

export function saveChat(project: string, id: string, messages: unknown[]): string {
  const file = join(project, ".tamsel", "chats", `${id}.json`);
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, JSON.stringify({ id, messages }));
  return file;
}
