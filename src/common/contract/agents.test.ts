import assert from "node:assert/strict";
import test from "node:test";
import { zpAgent } from "./agents.ts";

const agent = zpAgent.members;

test("arguments travel as the one value the main process reads", () => {
  const cases: [member: string, travels: unknown[], value: unknown][] = [
    ["stopBackgroundTask", agent.stopBackgroundTask.send("t1"), { id: "t1" }],
    ["stopBackgroundAgent", agent.stopBackgroundAgent.send("a1"), { id: "a1" }],
    ["restartBackgroundTask", agent.restartBackgroundTask.send("t1"), { id: "t1" }],
    ["backgroundTaskLog", agent.backgroundTaskLog.send("t1"), { id: "t1" }],
    // No list means every ended row, an empty one means none.
    ["clearEndedBackgroundTasks", agent.clearEndedBackgroundTasks.send(), {}],
    ["clearEndedBackgroundTasks", agent.clearEndedBackgroundTasks.send([]), { ids: [] }],
    ["clearEndedBackgroundTasks", agent.clearEndedBackgroundTasks.send(["t1"]), { ids: ["t1"] }],
    ["defaultProject", agent.defaultProject.send(), { workspaceId: "" }],
    ["defaultProject", agent.defaultProject.send("w1"), { workspaceId: "w1" }],
    ["authStatus", agent.authStatus.send(), {}],
    ["authStatus", agent.authStatus.send({ fresh: true }), { fresh: true }],
    ["authProviders", agent.authProviders.send(), {}],
    ["refreshModels", agent.refreshModels.send("claude"), { cli: "claude" }],
  ];
  for (const [member, travels, value] of cases) assert.deepEqual(travels, [value], member);
});
