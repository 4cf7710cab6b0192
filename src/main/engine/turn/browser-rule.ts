import { type OpenPage, siteOf } from "../../../common/rules/approvals/approval-browser.ts";
import { type Fields, listOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { normalizeBrowserAddress } from "../../../common/rules/preview/address.ts";
import { LOOKING_STEPS } from "../../../common/rules/rights/looking-steps.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { StandingRule } from "./allowed-for-chat.ts";

const LOOKING = "looking at the open page";
const TYPING: readonly unknown[] = ["click", "fill", "type", "press", "select", "reload"];
/** Ctrl+V or Cmd+V, by any name. The page then gets what the user has copied last, maybe a password. */
const PASTES = /\+\s*v\b/i;
const lookingAt = (site: string) => `looking at pages of ${site}`;

/**
 * What a yes for the whole chat covers of a call of the app's own browser, where the user may be signed in.
 * It covers only the sites that the call names, because the address of another site could carry away what the
 * agent has read. Clicks on another site aren't covered either: when a call gets to one, the browser ends the
 * call.
 *
 * Whatever leaves this computer in another way than by typing needs a yes of its own: each file that a site
 * gets, what the user has copied, and scripts, which may send anything anywhere. An action that isn't
 * declared counts as a script.
 */
export function browserRule({ steps }: Fields, page?: OpenPage): StandingRule {
  let site = page ? siteOf(page.url) : "the open page";
  const does = recordsOf(steps).flatMap(({ action, url, paths, key }) => {
    const address = normalizeBrowserAddress(url);
    if (action === "goto" && address.ok) {
      site = siteOf(address.url);
      return lookingAt(site);
    }
    if (LOOKING_STEPS.includes(action)) return [];
    if (action === "upload")
      // The agent may have made a link in the project, or may put one there later.
      return listOf(paths).map((path) => `giving ${realPathIfMade(textOf(path))} to ${site}`);
    if (action === "press" && PASTES.test(textOf(key))) return `pasting your clipboard into ${site}`;
    return TYPING.includes(action) ? `clicking and typing on ${site}` : `running scripts on ${site}`;
  });
  return { covers: [LOOKING, ...does], words: [...new Set(does)].join(", ") || LOOKING };
}
