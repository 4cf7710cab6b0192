import { Worker } from "node:worker_threads";
import { type Clock, within } from "../../base/clock.ts";
import { workerFile } from "../../base/programs/worker-file.ts";
import { type OfficeAnswers, type OfficeRefusal, tooLarge } from "./office-files.ts";

const TIME_LIMIT_MS = 30_000;
const MEMORY_LIMIT_MB = 1024;

/** On a thread of its own with limits, because the file is untrusted: a zip may lie about what it unpacks to. */
export function readAside<Kind extends keyof OfficeAnswers>(kind: Kind, bytes: Uint8Array, clock: Clock) {
  const worker = new Worker(workerFile(import.meta, "office-worker"), {
    workerData: { kind, bytes },
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
  });
  const answered = new Promise<OfficeAnswers[Kind] | OfficeRefusal>((resolve) => {
    worker.once("message", resolve);
    worker.once("error", ({ code }: NodeJS.ErrnoException) => {
      const unreadable = { ok: false, code: "unreadable", error: `This ${kind} could not be read.` } as const;
      resolve(code === "ERR_WORKER_OUT_OF_MEMORY" ? tooLarge(kind) : unreadable);
    });
  });
  return within(clock, TIME_LIMIT_MS, answered, tooLarge(kind)).finally(() => worker.terminate());
}
