/** Hides whatever looks like a key in a terminal's lines. The speech service is told the rest. */

export const MASK = "[hidden]";

/** In this order: an authorization header is to lose its token, and not only the word before it. */
const SHAPES: [RegExp, string][] = [
  [/\b[spr]k[-_][\w-]{16,}/g, MASK],
  [/\b(?:gh[oprsu]|github_pat|glpat|xox[abeoprs]|xapp)[-_][\w-]{10,}/g, MASK],
  [/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, MASK],
  // A web token begins with an opened JSON object.
  [/\beyJ[\w-]{7,}\.[\w-]{10,}\.[\w-]{10,}/g, MASK],
  [/\b(?:Bearer|Basic)\s+[\w.~+/=-]{12,}/gi, MASK],
  [/(\/\/[^\s:/@]*:)[^\s@/]+(?=@)/g, `$1${MASK}`],
  [
    /((?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|PWD|CREDENTIAL|AUTH)\w*["']?\s*[=:]\s*)(?:"[^"]*"|'[^']*'|[^\s"']+)/gi,
    `$1${MASK}`,
  ],
  [/(?<![\w+/=-])[\w+/=-]{32,}(?![\w+/=-])/g, MASK],
];

export function maskSecrets(text: string): string {
  return SHAPES.reduce((rest, [shape, mask]) => rest.replace(shape, mask), text);
}
