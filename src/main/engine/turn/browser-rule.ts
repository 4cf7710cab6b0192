import { type Fields, recordsOf } from "../../../common/rules/loose-json.ts";
import { normalizeBrowserAddress } from "../../../common/rules/preview/address.ts";
import { stepsOnlyLook } from "../../../common/rules/rights/looking-steps.ts";
import { parseUrl } from "../../../common/rules/url.ts";
import type { StandingRule } from "./allowed-for-chat.ts";

const LOOKING = "looking at the open page";
const ACTING = "clicking and typing on any web page";

/**
 * Of a call of the app's own browser, where the user may be signed in. A yes opens no further site: an address can carry away
 * what the agent has read.
 */
export function browserRule(call: Fields): StandingRule {
  const opened = recordsOf(call.steps).flatMap(({ url }) => {
    const address = normalizeBrowserAddress(url);
    return address.ok ? parseUrl(address.url)?.host || "this computer" : [];
  });
  const sites = [...new Set(opened)];
  const acting = stepsOnlyLook(call) ? [] : [ACTING];
  const pages = sites.length > 0 ? [`looking at pages of ${sites.join(", ")}`] : [];
  const named = [...pages, ...acting];
  return {
    covers: [LOOKING, ...acting, ...sites.map((site) => `open ${site}`)],
    words: named.join(", ") || LOOKING,
  };
}
