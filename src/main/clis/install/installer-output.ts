/** What an installer prints: how far it is, and why it failed. */
import type { InstallFailure } from "../../../common/contract/records/clis.ts";

export type Progress = { p: number; done: string } | { step: string };

const TAIL_LINES = 12;

/** In this order, because a script that a policy stops prints a general error after it. */
const FAILURES: [InstallFailure, RegExp][] = [
  [
    "blocked",
    /running scripts is disabled|blocked by (your )?(group|system administrator) policy|AppLocker|Software Restriction|This program is blocked|has been blocked by|not digitally signed|ExecutionPolicy.*(Machine|User)Policy/i,
  ],
  [
    "antivirus",
    /contains a virus|potentially unwanted software|being used by another process|Security Halt|\bquarantin/i,
  ],
  ["disk", /No space left on device|not enough space|ENOSPC|disk (is )?full/i],
  [
    "unsupported",
    /unsupported (cpu )?architecture|unsupported platform|not supported on this (platform|architecture)/i,
  ],
  [
    "network",
    /Could not resolve (host|proxy)|Failed to (connect|download)|remote name could not be resolved|unable to (connect|download)|could not establish trust|SSL\/TLS|secure channel|timed? ?out|connection (was )?(reset|closed|refused)|No such host|WebException|download failed|\b(40\d|5\d\d)\b.*(Not Found|Forbidden|Unavailable|Gateway|Error)/i,
  ],
  ["denied", /Access is denied|Access to the path.*is denied|Permission denied|UnauthorizedAccess/i],
];

export function readProgress(printed: string): Progress | null {
  const line = printed.trim();
  const fraction = (percent: string | undefined) => Math.min(1, Number(percent) / 100);
  const sizes = /Downloading\.\.\. +([\d.]+) *MB *\/ *([\d.]+) *MB *\((\d+)%\)/i.exec(line);
  if (sizes) return { p: fraction(sizes[3]), done: `${sizes[1]} MB of ${sizes[2]} MB` };
  const complete = /(\d+)% +Complete +\(([^)]+?) +of +([^)]+)\)/i.exec(line);
  if (complete) return { p: fraction(complete[1]), done: `${complete[2]} of ${complete[3]}` };
  const step = /^==> +(.+)/.exec(line)?.[1];
  if (step) return { step };
  return /^Setting up Claude Code/i.test(line) ? { step: "Setting up Claude Code" } : null;
}

export function classifyFailure(output: string, code: number): InstallFailure {
  return FAILURES.find(([, words]) => words.test(output))?.[0] ?? (code === 0 ? "wont-start" : "failed");
}

/** A line that was drawn over and over counts once, as it last stood. */
export function tail(output: string): string {
  return output
    .split("\n")
    .flatMap((line) => line.split("\r").findLast((piece) => piece.trim()) ?? [])
    .slice(-TAIL_LINES)
    .join("\n");
}
