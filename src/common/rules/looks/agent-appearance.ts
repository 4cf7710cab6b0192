/** The app's themes, and how see-through a theme's window is. */
import type { AppTheme, Tone } from "../../contract/records/app.ts";

export type { AppTheme };

export interface AgentTheme {
  readonly id: AppTheme;
  readonly name: string;
  readonly mode: "solid" | "frosted";
  readonly tone: Tone;
  /** The base colour as red, green and blue, ready for `rgb()`. */
  readonly rgb: string;
}

/** In the order of cycling. The first is the default, and stands in for every unknown id. */
export const THEMES: readonly [AgentTheme, ...AgentTheme[]] = [
  { id: "tamsel", name: "Default", mode: "solid", tone: "dark", rgb: "24, 24, 24" },
  { id: "light", name: "Light", mode: "solid", tone: "light", rgb: "251, 250, 247" },
  { id: "ubuntu", name: "Ubuntu", mode: "solid", tone: "dark", rgb: "48, 10, 36" },
  { id: "green", name: "Terminal", mode: "solid", tone: "dark", rgb: "0, 0, 0" },
];

export function getTheme(id: unknown): AgentTheme {
  return THEMES.find((theme) => theme.id === id) ?? THEMES[0];
}

/** The see-through level saved for a theme, from 0 (solid) to 100. */
export function levelFor(id: string, levels?: Readonly<Record<string, unknown>> | null): number {
  const saved = levels?.[id];
  return typeof saved === "number" && Number.isFinite(saved) ? Math.min(100, Math.max(0, saved)) : 0;
}

/** The theme as it is drawn at a see-through level. */
export function surface(id: string, wanted: unknown): AgentTheme & { level: number } {
  const level = levelFor(id, { [id]: wanted });
  return { ...getTheme(id), level, mode: level === 0 ? "solid" : "frosted" };
}
