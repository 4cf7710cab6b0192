/** Answers the sidebar's memory chip. Nothing is measured unless it asks. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { Engine } from "../engine/index.ts";
import { createMemoryUsageReader } from "./memory-reader.ts";

export function createMemoryUsage(
  host: Host,
  { engine, backend }: { engine: Engine; backend: Backend },
): Domain {
  const read = createMemoryUsageReader({
    os: host.os,
    env: host.env,
    clock: host.clock,
    rootPid: process.pid,
    shellPids: () => host.desktop.app.shellProcessIds(),
    backendPid: () => backend.child()?.pid,
    run: host.run,
  });
  return {
    operations: (registry) =>
      registry.handle(zpAgent.members.memoryUsage, async () => ({
        ...(await read()),
        memoryPressure: engine.memoryPressure(),
      })),
  };
}
