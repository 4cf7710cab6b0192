/** What a CLI's sign-in prints, read for the things that the user has to act on. */

/** The size of the terminal that a sign-in runs in, and so of the screen that its questions are read from. */
export const SIGN_IN_SCREEN = { cols: 100, rows: 30 };

export type SignInPrompt =
  | { type: "choice"; title: string; choices: { label: string; selected: boolean }[] }
  | { type: "text"; title: string; secret: boolean };

const ESC = "\u001b";
const BELL = "\u0007";
const COMMAND_END = `(?:${BELL}|${ESC}\\\\)`;
const CONTROLS = new RegExp(
  `${ESC}\\][^${BELL}${ESC}]*${COMMAND_END}|${ESC}\\[[0-?]*[ -/]*[@-~]|${ESC}[@-Z\\\\-_]|\r`,
  "g",
);
const CLICKABLE_LINK = new RegExp(
  `${ESC}\\]8;[^;${BELL}${ESC}]*;(https?://[^${BELL}${ESC}]+)${COMMAND_END}`,
  "gi",
);

export function cleanOutput(raw: string): string {
  return raw.replaceAll(CONTROLS, "");
}

/** The last link; empty for none. A clickable link's target is whole even where its shown copy was wrapped. */
export function signInLink(raw: string): string {
  const target = [...raw.matchAll(CLICKABLE_LINK)].at(-1)?.[1];
  const links = cleanOutput(raw).match(/https?:\/\/[^\s<>"'\p{Cc}]+/giu) ?? [];
  // Some name the local server that waits for the browser, which is no page to open.
  const pages = links.filter((link) => !/^http:\/\/(localhost|127\.0\.0\.1):\d+\/?\.?$/i.test(link));
  return target ?? pages.at(-1) ?? "";
}

/** What to do with the code that the output shows for the sign-in page; empty when it shows none. */
export function deviceCodeAdvice(shown: string): string {
  const found =
    /(confirm this code matches|enter this code):[ \t]*\n\s*([a-z0-9][a-z0-9-]{3,19})[ \t]*\n/i.exec(shown);
  if (!found) return "";
  return /^confirm/i.test(found[1]!)
    ? `Check that the sign-in page shows the code ${found[2]}.`
    : `Enter the code ${found[2]} on the sign-in page.`;
}

export function countCodeRequests(shown: string): number {
  const requests =
    /paste\s+((the|your)\s+)?((authorization|authentication)\s+)?code|authorization code\s*:/gi;
  return shown.match(requests)?.length ?? 0;
}

/** The question that is open on OpenCode's screen. */
export function promptOn(lines: readonly string[]): SignInPrompt | null {
  const titleIn = (line: string) => /^[\s│]*[◆▲]\s+(.+)/.exec(line)?.[1]?.trim();
  const at = lines.findLastIndex(titleIn);
  const title = titleIn(lines[at] ?? "");
  const below = lines.slice(at + 1);
  if (!title || below.some((line) => /^\s*[■◇]/.test(line))) return null;

  const choices = below.flatMap((line) => {
    const [, mark, label] = /^[\s│]*([●○])\s+(.+)/.exec(line) ?? [];
    return label ? { label: label.trim(), selected: mark === "●" } : [];
  });
  if (choices.length > 0) return { type: "choice", title, choices };
  if (!/^(enter|paste|input|api[ -]?key|token|(authorization|verification) code)\b/i.test(title)) return null;
  return { type: "text", title, secret: /api[ -]?key|token|secret|password/i.test(title) };
}

/** The keys that move a menu's mark to a choice, and take it. */
export function keysToChoose({ choices }: SignInPrompt & { type: "choice" }, index: number): string {
  const marked = Math.max(
    0,
    choices.findIndex(({ selected }) => selected),
  );
  return `${`${ESC}[${index < marked ? "A" : "B"}`.repeat(Math.abs(index - marked))}\r`;
}
