/** How the texts of lessons and tasks are held to their limits. */

import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";

export function cut(text: string, max: number): string {
  return text.length > max ? `${text.slice(0, max - 1).trimEnd()}…` : text;
}

export function shortLine(value: unknown, max: number): string {
  return cut(oneLine(textOf(value)), max);
}

export function uniqueList(value: unknown, max = Number.POSITIVE_INFINITY): string[] {
  return [...new Set(listOf(value).map((item) => textOf(item).trim()))].filter(Boolean).slice(0, max);
}

export function utcDate(ms: number): string {
  return new Date(ms).toJSON()?.slice(0, 10) ?? "";
}

export function counted(count: number, thing: string): string {
  return `${count} ${thing}${count === 1 ? "" : "s"}`;
}

export function lines(...parts: (string | false | undefined)[]): string {
  return parts.filter(Boolean).join("\n");
}
