/** When Claude's models are checked: one check at a time, and again later while any model is undecided. */
import type { CancelTimer, Clock } from "../../../base/clock.ts";
import type { ProbeOptions } from "./claude-verdicts.ts";

export interface CheckRequest extends ProbeOptions {
  /** Who asks, for the log. */
  trigger: string;
}

export interface ScheduleParts {
  clock: Clock;
  /** Never rejects. */
  run(options: ProbeOptions): Promise<void>;
  undecided(): string[];
  record(entry: object): void;
}

const RETRY_DELAYS_MS = [60_000, 5 * 60_000, 15 * 60_000];
const RETRY_STEADY_MS = 60 * 60_000;
/** These ask often, and no user waits for them. */
const FREQUENT_TRIGGERS = ["picker", "catalog"];
const FREQUENT_GAP_MS = 60_000;
/** Each of these tries more models. */
const WIDER = ["recheck", "retestRejected", "isWished"] as const;

function asksMore(asked: ProbeOptions, running: ProbeOptions): boolean {
  return WIDER.some((option) => asked[option] && !running[option]);
}

export function createCheckSchedule({ clock, run, undecided, record }: ScheduleParts) {
  let running: { asked: CheckRequest; done: Promise<void> } | undefined;
  let queued: CheckRequest | undefined;
  let cancelRetry: CancelTimer | undefined;
  let retries = 0;
  let quietUntil = 0;
  let isClosed = false;

  /** Resolves with the check that it started or joined. */
  async function request(asked: CheckRequest): Promise<void> {
    const { trigger } = asked;
    if (isClosed) return;
    if (FREQUENT_TRIGGERS.includes(trigger)) {
      if (clock.steady() < quietUntil) return;
      quietUntil = clock.steady() + FREQUENT_GAP_MS;
    }
    if (trigger === "launch" || trigger === "refresh") retries = 0;

    if (!running) {
      cancelRetry?.();
      record({ event: "check", cli: "claude", trigger });
      running = { asked, done: run(asked).then(ended) };
    } else if (asksMore(asked, running.asked)) {
      queued = { ...queued, ...asked, trigger: `${trigger}-after` };
    }
    return running.done;
  }

  function ended(): void {
    const next = queued;
    running = undefined;
    queued = undefined;
    quietUntil = clock.steady() + FREQUENT_GAP_MS;
    if (next) void request(next);
    else if (!isClosed) planRetry();
  }

  function planRetry(): void {
    const models = undecided();
    if (models.length === 0) {
      retries = 0;
      return;
    }
    const inMs = RETRY_DELAYS_MS[retries++] ?? RETRY_STEADY_MS;
    record({ event: "retry-scheduled", cli: "claude", models, inMs });
    cancelRetry = clock.after(inMs, () => void request({ trigger: "retry" }));
  }

  return {
    request,
    close(): void {
      isClosed = true;
      cancelRetry?.();
    },
  };
}
