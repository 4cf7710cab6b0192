/** Reads what each CLI says of its allowances. Whatever isn't named here is ignored. */
import type { UsageWindow } from "../../../common/contract/records/usage.ts";
import { resetTime } from "../../../common/rules/clis/reset-time.ts";
import {
  type Fields,
  fieldsOf,
  isFields,
  numberOf,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import {
  FIVE_HOURS,
  nothingBut,
  type Reading,
  timeOf,
  usageWindow,
  windowLabelFromMinutes,
} from "./usage-window.ts";

const orElse = (windows: UsageWindow[], error: string): Reading =>
  windows.length > 0 ? { windows, error: "" } : nothingBut(error);

// Claude writes prose: "Current week (all models): 40% used · resets Sep 20 at 9am (Europe/Berlin)".

const CLAUDE_WINDOW =
  /^Current (?:(session)|week(?: \(([^)]*)\))?):\s*(\d+(?:\.\d+)?)%\s*used(?:\s*[·,-]\s*resets\s+(.*))?$/i;

export function parseClaudeUsage({ result }: Fields, now: number): Reading {
  if (typeof result !== "string") return nothingBut("Claude answered in a shape Tamsel could not read.");
  const windows = result.split("\n").flatMap((line) => {
    const [isWindow, session, scope = "", percent, reset = ""] = CLAUDE_WINDOW.exec(line.trim()) ?? [];
    if (!isWindow) return [];
    const models = scope.trim();
    const week = !models || models.toLowerCase() === "all models" ? "week" : `week · ${models}`;
    // The zone in brackets is this computer's own.
    const resetText = reset.replace(/\([^()]*\)$/, "").trim();
    // A time of day alone stays text, which the page shows without its day.
    const resetsAt = /^[\d:]+\s*[ap]m$/i.test(resetText) ? 0 : resetTime(resetText, now);
    return usageWindow(session ? FIVE_HOURS : week, percent, resetsAt, resetText);
  });
  return orElse(windows, "Claude reported no usage windows.");
}

// agy has a pair of windows for each group of models.

const OTHER_MODELS = "Other models";
const AGY_WINDOWS = new Map([
  ["5h", FIVE_HOURS],
  ["weekly", "week"],
]);

export function parseAgyUsage(record: Fields): Reading {
  const windows = recordsOf(fieldsOf(fieldsOf(record.command).data).groups).flatMap((group) => {
    const groupName = shortAgyGroup(textOf(group.name).trim());
    const info = groupName === OTHER_MODELS ? agyGroupInfo(group) : "";
    return recordsOf(group.buckets)
      .map((bucket) => ({ bucket, kind: textOf(bucket.window).toLowerCase() }))
      .sort((one, other) => agyRank(one.kind) - agyRank(other.kind))
      .map(({ bucket: { remaining_fraction: left, reset_time }, kind }) => {
        const label = [AGY_WINDOWS.get(kind) ?? kind, groupName].filter(Boolean).join(" · ");
        const window = usageWindow(
          label,
          typeof left === "number" ? (1 - left) * 100 : 0,
          timeOf(reset_time),
        );
        return info ? { ...window, info } : window;
      });
  });
  return orElse(windows, "agy reported no usage windows.");
}

const agyRank = (kind: string) => [...AGY_WINDOWS.keys(), kind].indexOf(kind);

function shortAgyGroup(name: string): string {
  if (/^gemini/i.test(name)) return "Gemini";
  // agy's own name for that group is too long for the column, and changes when a model joins.
  return /claude/i.test(name) && /gpt/i.test(name) ? OTHER_MODELS : name.replace(/\smodels?$/i, "").trim();
}

function agyGroupInfo({ name, description }: Fields): string {
  const listed = /^[^:]*:\s*(.*)$/.exec(textOf(description).trim())?.[1] ?? "";
  const models = listed.split(",").flatMap((piece) => piece.trim().replace(/\.$/, "") || []);
  if (models.length === 1) return `${models[0]} uses this limit`;
  const who =
    models.length > 0 ? `${models.slice(0, -1).join(", ")} and ${models.at(-1)}` : textOf(name).trim();
  return `${who} share this limit`;
}

// Grok has one billing period, and sends a figure for it only on some plans.

const GROK_PERIODS = new Map([
  ["DAILY", "day"],
  ["WEEKLY", "week"],
  ["MONTHLY", "month"],
]);

export function parseGrokBilling(report: Fields): Reading {
  const config = fieldsOf(report.config);
  const period = fieldsOf(config.currentPeriod);
  const start = timeOf(period.start || config.billingPeriodStart);
  const resetsAt = timeOf(period.end || config.billingPeriodEnd);
  const type = textOf(period.type).replace("USAGE_PERIOD_TYPE_", "").toUpperCase();
  const byLength = start > 0 ? windowLabelFromMinutes(Math.round((resetsAt - start) / 60_000)) : "";
  const label = GROK_PERIODS.get(type) ?? (byLength || "period");
  const figure = config.creditUsagePercent ?? report.creditUsagePercent;
  // A bar at 0 % would claim that the allowance is unused.
  const windows = Number.isFinite(figure) ? [usageWindow(label, figure, resetsAt)] : [];
  const plan = textOf(report.subscription_tier || report.subscriptionTier).trim();
  return { ...orElse(windows, "Grok reports no usage figure for this plan."), plan, resetsAt };
}

// Codex and Muse are never started: they show what their last turn reported.

export function parseCodexRateLimits(limits: Fields): { windows: UsageWindow[]; plan: string } {
  const windows = ["primary", "secondary"].flatMap((name) => {
    const window = limits[name];
    if (!isFields(window)) return [];
    const label = windowLabelFromMinutes(window.window_minutes) || name;
    return usageWindow(label, window.used_percent, numberOf(window.resets_at) * 1000);
  });
  return { windows, plan: textOf(limits.plan_type).trim() };
}

const MUSE_STALE_MS = 15 * 60_000;
const MUSE_ONLY_ANSWERS = "Muse reports its usage only while it answers.";

export function museWindows(saved: unknown, now: number): Reading {
  if (!isFields(saved)) return nothingBut(`${MUSE_ONLY_ANSWERS} Send a Muse message to see it.`);
  const [short, weekly] = [fieldsOf(saved.window), fieldsOf(saved.weekly)];
  const shortLabel = windowLabelFromMinutes(short.windowDurationMins) || FIVE_HOURS;
  const windows = [
    usageWindow(shortLabel, short.usedPercent, numberOf(short.resetsAtMs)),
    usageWindow("week", weekly.usedPercent, numberOf(weekly.resetsAtMs)),
  ].filter(({ resetsAt }) => resetsAt > now);
  const at = numberOf(saved.observedAtMs);
  const reading = orElse(
    windows,
    "Muse's limits have reset since its last message. Send a Muse message to see them again.",
  );
  const error = reading.error || (now - at > MUSE_STALE_MS ? MUSE_ONLY_ANSWERS : "");
  return { windows, error, ...(at > 0 && { at }) };
}
