/** One vocabulary for the allowances of every CLI, so that their rows line up. */
import type { LoginUsage, UsageWindow } from "../../../common/contract/records/usage.ts";

export const FIVE_HOURS = "5 hours";
export const EMAIL_RE = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** What a source found out about one login. The row has its own values for what is left out. */
export type Reading = Pick<LoginUsage, "windows" | "error"> &
  Partial<Pick<LoginUsage, "plan" | "account" | "at" | "resetsAt">>;

const NAMED_LENGTHS: Record<number, string> = {
  300: FIVE_HOURS,
  10080: "week",
  43200: "month",
  43800: "month",
};

export const nothingBut = (error: string): Reading => ({ windows: [], error });

export function usageWindow(label: string, percent: unknown, resetsAt: number, resetText = ""): UsageWindow {
  return { label, usedPercent: clampPercent(percent), resetsAt: Math.max(resetsAt, 0), resetText };
}

/** Empty for what is no length. */
export function windowLabelFromMinutes(value: unknown): string {
  const minutes = Number(value);
  if (!Number.isFinite(minutes) || minutes <= 0) return "";
  const inUnits = minutes % 60 === 0 ? `${minutes / 60} h` : `${minutes} min`;
  return NAMED_LENGTHS[minutes] ?? (minutes % 1440 === 0 ? `${minutes / 1440} days` : inUnits);
}

function clampPercent(value: unknown): number {
  const percent = Number(value);
  return Number.isFinite(percent) ? Math.min(Math.max(Math.round(percent), 0), 100) : 0;
}

/** 0 for what is no date. */
export function timeOf(value: unknown): number {
  return (typeof value === "string" && Date.parse(value)) || 0;
}
