/** Asks the thread that adds up the saved chats. It starts with the first question. */
import { Worker } from "node:worker_threads";
import type { AgentUsageSummary, UsageLogin } from "../../../common/contract/records/usage.ts";
import { type CancelTimer, type Clock, within } from "../../base/clock.ts";
import { workerFile } from "../../base/programs/worker-file.ts";
import type { AgentUsageDay } from "./cloud-days.ts";
import { cleanRepoPaths } from "./usage-rows.ts";
import type { Question } from "./usage-worker.ts";

/** A disk that hangs must not hold every later question up for good. */
const ANSWER_LIMIT_MS = 120_000;
/** The thread ends after so long without a question. It takes ten megabytes or more, and starts quickly. */
const REST_MS = 15_000;

/** What was read is kept in the given file for the next start. */
export function createUsageSummaryReader(clock: Clock, keptIn: string) {
  let worker: Worker | null = null;
  /** The thread answers in the order it was asked. */
  const waiting: PromiseWithResolvers<unknown>[] = [];
  let cancelEnd: CancelTimer = () => {};

  function start(): Worker {
    const started = new Worker(workerFile(import.meta, "usage-worker"), { workerData: { keptIn } });
    started.on("message", (answer) => {
      if (worker !== started) return;
      waiting.shift()?.resolve(answer);
      if (waiting.length > 0) return;
      started.unref();
      cancelEnd = clock.after(REST_MS, close);
    });
    started.on("error", (error) => worker === started && close(error));
    return started;
  }

  /** The next question starts another thread. */
  function close(reason: unknown = new Error("Tamsel is quitting.")): void {
    cancelEnd();
    void worker?.terminate();
    worker = null;
    for (const { reject } of waiting.splice(0)) reject(reason);
  }

  async function ask<Answer>(repoPaths: unknown, question: Question): Promise<Answer> {
    const answer = Promise.withResolvers<unknown>();
    cancelEnd();
    worker ??= start();
    worker.ref();
    worker.postMessage({ repoPaths: cleanRepoPaths(repoPaths), question });
    waiting.push(answer);
    if (!(await within(clock, ANSWER_LIMIT_MS, answer.promise, null)))
      close(new Error("The saved chats could not be read in time."));
    return answer.promise as Promise<Answer>;
  }

  return {
    summariseUsage: (repoPaths: unknown, login: UsageLogin | null) =>
      ask<AgentUsageSummary>(repoPaths, { kind: "summary", now: clock.now(), login }),
    dailyUsage: (repoPaths: string[], days?: number) =>
      ask<AgentUsageDay[]>(repoPaths, { kind: "days", now: clock.now(), days }),
    close: () => close(),
  };
}
