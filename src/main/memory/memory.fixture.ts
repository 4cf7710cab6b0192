import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import type { BackendRequester } from "../backend/index.ts";
import type { Clock } from "../base/clock.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { createTools } from "../tools/index.ts";
import type { OpenAgents } from "../turns/agents.fixture.ts";
import { createMemory } from "./index.ts";
import { normalizeEntry } from "./store/lesson.ts";
import { addEntry } from "./store/lessons.ts";
import { memoryOf } from "./store/place.ts";

const NO_BACKEND: BackendRequester = async () => ({ status: 0 });

/** Adds memory and its command to opened chats. The scripts run from their sources. */
export function addMemory(app: OpenAgents, request = NO_BACKEND) {
  const { host } = app;
  const { resourcesPath } = host.desktop.app;
  writeWhole(join(agentToolsDir(resourcesPath), ".keep"), "");
  for (const name of ["tamsel-memory-cli", "tamsel-memory-hook"])
    symlinkSync(
      join(import.meta.dirname, "commands", `${name}.tool.ts`),
      toolScript(agentToolsDir(resourcesPath), name),
    );
  // A message goes without memory when that takes too long, as it may on a busy computer.
  const clock: Clock = { ...host.clock, after: () => () => {} };
  const memory = createMemory({ ...host, clock }, { ...app, backend: { backendRequest: request } });
  const tools = createTools(host, { commands: [memory.command] });
  memory.operations?.(app.registry);
  const participants = [tools.participant, memory.participant, ...Object.values(app.turns.participants)];
  app.turns.setParticipants(participants);
  return { memory, tools, participants };
}

/** Answers its id. */
export async function storeLesson(
  repoPath: string,
  text: string,
  more: object = {},
  now = Date.now(),
): Promise<string> {
  const lesson = normalizeEntry({ kind: "trap", text, ...more });
  const added = lesson && (await addEntry(await memoryOf(repoPath), lesson, { source: "agent", now }));
  assert.equal(added?.outcome, "added");
  return added.id;
}
