import { fieldsOf } from "../../common/rules/loose-json.ts";
import { analyticsToken } from "../../common/rules/reports/analytics-token.ts";
import type { Analytics } from "../base/analytics.ts";

const APP_CLICK_SURFACES = new Set(["overlay", "card", "menubar", "onboarding", "dashboard", "tray"]);

/** The click comes from a page, so it is cleaned here once more. */
export function trackAppClick(analytics: Analytics, click: unknown): void {
  const { surface, control, element, context, interactive } = fieldsOf(click);
  if (!APP_CLICK_SURFACES.has(analyticsToken(surface))) return;
  analytics.track("app_click", {
    surface: analyticsToken(surface),
    control: analyticsToken(control, "unknown"),
    element: analyticsToken(element, "unknown"),
    context: analyticsToken(context, "global"),
    interactive: Boolean(interactive),
  });
}
