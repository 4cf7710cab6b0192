/** Tells a command that is alive and does nothing from one that works in silence. */
import { runProgram } from "../../base/programs/run-program.ts";

/** Below this share of one core over the whole window, a command is idle. */
const STALL_CPU_SHARE = 0.002;
const CRASH_TAIL_LINES = 12;
const CRASH_LINES = [
  /^(Traceback \(most recent call last\)|panic:|fatal error:|Segmentation fault|npm ERR!|App threw an error during load)/,
  /^(Uncaught |Unhandled )?[A-Za-z]*(Error|Exception)( \[\w+\])?:/,
  /^at \S.*:\d+:\d+\)?$/,
];

export interface StallLimits {
  windowMs: number;
  /** The shorter wait of a command whose output ends in a crash. */
  crashQuietMs: number;
}

export interface Sample {
  at: number;
  /** The processor seconds of each process in the command's group and its ended children. Null when they can't be read. */
  cpu: ReadonlyMap<number, number> | null;
  outputBytes: number;
  outputTail: string;
}

export function createStallRule({ windowMs, crashQuietMs }: StallLimits) {
  let stretch: { first: Sample; last: Sample; cpuSeconds: number } | undefined;

  function judge(sample: Sample): "crash" | "stuck" | undefined {
    if (stretch) {
      stretch.cpuSeconds += growth(stretch.last.cpu, sample.cpu);
      stretch.last = sample;
    }
    const isQuiet =
      stretch?.first.outputBytes === sample.outputBytes &&
      stretch.cpuSeconds < (windowMs / 1000) * STALL_CPU_SHARE;
    if (!stretch || !isQuiet) stretch = { first: sample, last: sample, cpuSeconds: 0 };
    const quietMs = sample.at - stretch.first.at;
    if (quietMs >= windowMs) return "stuck";
    return quietMs >= crashQuietMs && endsInCrash(sample.outputTail) ? "crash" : undefined;
  }

  return {
    judge,
    /** Called after the computer has slept, since that time doesn't count as quiet. */
    startOver() {
      stretch = undefined;
    },
  };
}

/**
 * What a child has used is its parent's as soon as it has ended, so a command that starts thousands of others has worked,
 * and one that looks every two seconds whether a file is there has not. A reading that failed counts as activity.
 */
function growth(before: Sample["cpu"], now: Sample["cpu"]): number {
  if (!before || !now) return Number.POSITIVE_INFINITY;
  let seconds = 0;
  for (const [pid, used] of now) seconds += Math.max(0, used - (before.get(pid) ?? 0));
  return seconds;
}

export function endsInCrash(output: string): boolean {
  const lines = output.split(/\r?\n/).filter((line) => line.trim());
  return lines.slice(-CRASH_TAIL_LINES).some((line) => CRASH_LINES.some((sign) => sign.test(line.trim())));
}

export async function groupCpuSeconds(group: number): Promise<Sample["cpu"]> {
  // Both commands add up ended children. Each system has its own options for that.
  const args =
    process.platform === "darwin"
      ? ["-S", "-A", "-o", "pgid=,pid=,time="]
      : ["S", "-A", "-o", "pgid=,pid=,bsdtime="];
  const listed = await runProgram({ command: "ps", args }, { timeoutMs: 5000 });
  const used = listed.stdout.split("\n").flatMap((line) => {
    const [pgid, pid, time = ""] = line.trim().split(/\s+/);
    return Number(pgid) === group ? [[Number(pid), cpuSeconds(time)] as const] : [];
  });
  return listed.ok && used.length > 0 && used.every(([, seconds]) => seconds >= 0) ? new Map(used) : null;
}

/** macOS prints "0:01.25", and Linux "123:04"; some put hours and days before them. NaN for anything else. */
export function cpuSeconds(time: string): number {
  const [, days = 0, clock] = /^(?:(\d+)-)?([\d.:]+)$/.exec(time) ?? [];
  if (!clock) return Number.NaN;
  return Number(days) * 86_400 + clock.split(":").reduce((total, part) => total * 60 + Number(part), 0);
}

export function stallError(key: string, reason: "crash" | "stuck", limits: StallLimits): string {
  const retry = `Fix the cause before retrying. Run a corrected command expected to finish within one minute directly, with verification; for a longer retry, use a new key with --retry-of ${key}.`;
  if (reason === "crash")
    return `The command printed an error, then nothing, with almost no CPU use, for ${Math.round(limits.crashQuietMs / 1000)} s, so Tamsel stopped it as crashed. The error is at the end of the job log (tail ${key}). ${retry}`;
  return `No new output and almost no CPU use for ${Math.round(limits.windowMs / 6000) / 10} min, so Tamsel stopped the command as stuck. Read the job log with tail ${key}, and any file the command wrote its output to. ${retry} If the command really has to wait quietly (for the user, say), start it with --stall-minutes 0.`;
}
