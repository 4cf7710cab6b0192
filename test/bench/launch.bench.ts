import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { createAgentShell } from "../../src/main/clis/launch/index.ts";
import { type Figure, ms } from "./figures.ts";

const STANDSTILL_MS = 100;

export async function measure(): Promise<Figure[]> {
  const home = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
  writeFileSync(join(home, ".profile"), "sleep 3");
  const shell = createAgentShell({ env: { HOME: home, SHELL: "/bin/sh", PATH: "/usr/bin:/bin" } });

  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const begun = performance.now();
  await shell.warmLoginPath();
  const waited = performance.now() - begun;
  delays.disable();
  rmSync(home, { recursive: true });

  const stall = delays.max / 1e6;
  return [
    {
      what: "longest standstill while a slow shell is asked for its PATH",
      measured: ms(stall),
      against: `${STANDSTILL_MS} ms; the shell took ${ms(waited)}`,
      holds: stall < STANDSTILL_MS,
    },
  ];
}
