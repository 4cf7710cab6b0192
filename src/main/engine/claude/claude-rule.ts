import { basename, dirname, resolve } from "node:path";
import { BROWSER, EDITS, fromClaude, SHELLS } from "../../../common/rules/approvals/approval-claude.ts";
import { type Fields, fieldsOf, jsonOf, textOf } from "../../../common/rules/loose-json.ts";
import { startsOthersEverywhere } from "../../../common/rules/rights/start-up-files.ts";
import { parseUrl } from "../../../common/rules/url.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { AllowedForChat, StandingRule } from "../turn/allowed-for-chat.ts";
import { browserRule } from "../turn/browser-rule.ts";
import { editRule, standingRule, toolRule } from "../turn/standing-rule.ts";
import type { WorkPlace } from "../turn/work-place.ts";

/** Shows a file as it stands, and does nothing else. */
const SHOWS = /^(?:cat|(?:head|tail) -(?:n ?)?\d+|sed -n '[\d,]+p') ((?:\/(?!\.\.)[\w.-]+)+)$/;

interface Asker<Place = WorkPlace> {
  place: Place;
  allowed: Pick<AllowedForChat, "has">;
}

/**
 * What a yes for the whole chat covers of Claude's request. What Claude proposes plays no part: its rule for "git push"
 * would let any program run that a later push names, and its rule for a note in the home folder covers every key there.
 */
export function ruleForClaude(request: Fields, { place, allowed }: Asker): StandingRule | null {
  const { isAskedEachTime, decision_reason } = request;
  const tool = textOf(request.tool_name);
  const input = fieldsOf(request.input);
  if (isAskedEachTime) return null;
  // If Claude gives a reason, it takes the file for a delicate one. Then the user is asked each time.
  if (EDITS.test(tool))
    return decision_reason ? null : editRule([textOf(input.file_path ?? input.notebook_path)], place);
  if (tool === BROWSER) return browserRule(input, place.page);
  const shown = SHELLS.includes(tool) && SHOWS.exec(textOf(input.command))?.[1];
  if (shown) return readRule(shown, { place, allowed });
  // Claude's own shell is a POSIX one everywhere.
  if (SHELLS.includes(tool))
    return standingRule({ ...fromClaude(request), canSession: true }, { ...place, hasPosixShell: true });
  if (tool === "Read") return readRule(resolve(place.cwd, textOf(input.file_path)), { place, allowed });
  if (tool === "WebFetch") return pagesRule(textOf(input.url));
  if (tool === "WebSearch" || tool.startsWith("mcp__")) return toolRule(tool);
  // A skill's shell lines may contain the words of the call, so a yes covers only the same words.
  return tool === "Skill" ? { covers: [`use ${tool} ${jsonOf(input)}`], words: "this skill" } : null;
}

/** A yes to reading this file, or all that lies in this folder. */
export function readingIn(path: string): StandingRule {
  return { covers: [`read in ${realPathIfMade(path)}`], words: `reading ${path}` };
}

/**
 * What a yes to reading a file covers: its folder, with all that isn't hidden in it. Among hidden files lie
 * keys and passwords, so of those it covers only the one. The same goes for files directly in the home
 * folder or in one above it, and for the settings of programs.
 */
export function readRule(path: string, { place, allowed }: Asker<Pick<WorkPlace, "home">>): StandingRule {
  const real = realPathIfMade(path);
  const isHidden = (name: string) => basename(name).startsWith(".");
  const above = upwardsFrom(real);
  const known = above.slice(0, above.findIndex(isHidden) + 1 || above.length);
  const rule = known.map(readingIn).find((each) => allowed.has(each));
  const folder = dirname(real);
  return (
    rule ??
    readingIn(isHidden(real) || startsOthersEverywhere(folder, realPathIfMade(place.home)) ? real : folder)
  );
}

function pagesRule(url: string): StandingRule | null {
  const { host } = parseUrl(url) ?? {};
  return host ? { covers: [`fetch from ${host}`], words: host } : null;
}
