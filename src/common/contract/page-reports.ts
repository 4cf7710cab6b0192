import { bridgeObject, notice, PAGE_KINDS, push, request } from "./operations.ts";
import type { AppTheme, Tone } from "./records/app.ts";

export type PageErrorReport =
  | {
      kind: "error";
      name?: string;
      message: string;
      stack?: string;
      filename: string;
      line: number;
      column: number;
    }
  | { kind: "unhandledrejection"; name?: string; message: string; stack?: string };

/** A click, told without any text, value or position: each field is at most 64 letters, digits or "_.:-". */
export interface AppClick {
  surface: string;
  control: string;
  element: string;
  context: string;
  interactive: boolean;
}

/** What the bridge scripts say and hear for themselves. No page finds this object on its window. */
export const pageReports = bridgeObject("pageReports", PAGE_KINDS, {
  error: notice<[report: PageErrorReport]>(),
  click: notice<[click: AppClick]>(),
  /** A page's start-up arguments keep the theme it was made with; this is the one now in force. */
  appTheme: request<[], AppTheme>(),
  toneChanged: push<Tone>(),
  appThemeChanged: push<AppTheme>(),
});

/** Somebody types, points or scrolls. */
export const pageActivity = bridgeObject("pageActivity", ["dashboard", "onboarding"], { ping: notice() });
