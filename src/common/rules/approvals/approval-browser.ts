/** What an agent asks to do in its browser tab, in words that say where, and with what. */
import { type Fields, recordsOf, textOf } from "../loose-json.ts";
import { requestOfRun } from "../rights/browser-commands.ts";
import { parseUrl } from "../url.ts";
import type { CardFields } from "./approval-card.ts";

/** What the tab shows, and the lines in which its agent has last read it. */
export interface OpenPage {
  url: string;
  outline: readonly string[];
}

const OPENING: readonly unknown[] = ["goto", "back", "forward", "reload"];
const REF = /\b(?:f\d+)?e\d+\b/g;
const QUOTED = /"(?:\\"|[^"])*"/;

/** The site's host, read from the origin: a page can give itself a `blob:` address, which names no host. */
export function siteOf(url: string): string {
  return parseUrl(parseUrl(url)?.origin ?? "")?.host || "this computer";
}

export function browserCard(call: Fields, page?: OpenPage): CardFields {
  const steps = recordsOf(call.steps);
  // On the page that another step opens, a ref may mean something else.
  const opens = steps.findIndex(({ action }) => OPENING.includes(action));
  const lines = steps.map(({ action, ref, ...more }, at) => {
    const known = opens < 0 || at < opens ? page : undefined;
    const element = elementIn(known, textOf(ref).trim()) || ref;
    return [action, element, ...Object.values(more)].map(textOf).filter(Boolean).join(" ");
  });
  const where = page && steps[0]?.action !== "goto" ? `On ${siteOf(page.url)}: ` : "";
  return { title: "Use the browser", detail: where + (lines.join("\n") || "read the page") };
}

/**
 * The note beside a shell command that uses the browser. It says what the command's refs mean, as the command
 * is shown just as it runs.
 */
export function browserNote(line: string, page?: OpenPage): string {
  const site = siteForLine(line, page);
  if (!site) return "";
  const elements = [...new Set(line.match(REF))].flatMap((ref) => {
    const element = elementIn(page, ref);
    return element ? `${ref} is ${element}` : [];
  });
  return [`The browser shows ${site}`, ...elements].join(", ");
}

/** The site on which a shell command acts. Empty if it doesn't use the browser, or goes to a site itself. */
export function siteForLine(line: string, page?: OpenPage): string {
  const [, use] = line.split("tamsel-browser");
  const [first] = recordsOf(requestOfRun(line)?.steps);
  const opens = first?.action === "goto" || /^\s+goto\b/.test(use ?? "");
  return page && use !== undefined && !opens ? siteOf(page.url) : "";
}

/** An element's role and name. One without a name, such as a tile, is known by the first words in it. */
function elementIn(page: OpenPage | undefined, ref: string): string {
  const lines = page?.outline ?? [];
  const at = lines.findIndex((line) => line.endsWith(` [ref=${ref}]`));
  const [own = "", next = ""] = at < 0 ? [] : lines.slice(at, at + 2);
  const inside = next.search(/\S/) > own.search(/\S/) ? next : "";
  const [, role = ""] = /- (\S+)/.exec(own) ?? [];
  const [name = ""] = QUOTED.exec(own) ?? QUOTED.exec(inside) ?? [];
  return [role, name].filter(Boolean).join(" ");
}
