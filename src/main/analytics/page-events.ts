/** What pages tell of by themselves: events, clicks, and that somebody is there. */

import { zpDash } from "../../common/contract/app.ts";
import { zp } from "../../common/contract/onboarding.ts";
import { pageActivity, pageReports } from "../../common/contract/page-reports.ts";
import { isPageEvent, type PageEvent } from "../../common/rules/analytics/page-events.ts";
import { cleanProperties } from "../../common/rules/analytics/values.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { trackAppClick } from "./clicks.ts";
import type { ProductAnalytics } from "./product-analytics.ts";

export function registerPageEvents(registry: PageRegistry, analytics: ProductAnalytics): void {
  function take(name: PageEvent, sent: unknown): void {
    const props = cleanProperties(name, fieldsOf(sent)) ?? {};
    if (name === "feature_exposed") analytics.featureShown(props);
    else analytics.track(name, props);
  }

  for (const { members } of [zpDash, zp]) {
    registry.handle(members.track, (_, sent) => {
      const { name, props } = fieldsOf(sent);
      if (!isPageEvent(name)) return false;
      take(name, props);
      return true;
    });
  }
  registry.onNotice(pageReports.members.click, (_, click) => {
    analytics.interaction();
    trackAppClick(analytics, click);
  });
  registry.onNotice(pageActivity.members.ping, () => analytics.interaction());
}
