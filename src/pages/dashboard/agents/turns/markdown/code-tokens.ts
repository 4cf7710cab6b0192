/** Colours code by a few rules for each family of languages. Nothing is parsed. */
import { CODE_LITERALS, type CodeFamily, familyOf, type TokenKind } from "./code-languages.ts";

export interface CodeRun {
  kind: TokenKind;
  text: string;
}

/** Longer code isn't coloured, since a block that still grows is read anew at every paint. */
export const CODE_HIGHLIGHT_MAX = 40_000;

const DIFF_WORD = /^(?:diff|patch)$/i;
const WORD = /[A-Za-z_$][\w$]*/y;

/** Runs that cover every character once, in order. */
export function codeTokens(code: string, language: string): CodeRun[] {
  if (DIFF_WORD.test(language)) return code.split(/(?<=\n)/).map(diffRun);
  const family = familyOf(language);
  if (!family || code.length > CODE_HIGHLIGHT_MAX) return [{ kind: "", text: code }];

  const runs: CodeRun[] = [];
  for (let at = 0; at < code.length; ) {
    const run = runAt(code, at, family);
    const last = runs.at(-1);
    if (last?.kind === run.kind) last.text += run.text;
    else runs.push(run);
    at += run.text.length;
  }
  return runs;
}

/** The fence word that colours a file; empty when it stays plain. */
export function languageForPath(filePath: string): string {
  const extension = /\.([a-z\d+]+)$/i.exec(filePath)?.[1]?.toLowerCase() ?? "";
  return familyOf(extension) || DIFF_WORD.test(extension) ? extension : "";
}

function diffRun(text: string): CodeRun {
  if (/^(?:\+\+\+|---|@@|diff |index )/.test(text)) return { kind: "meta", text };
  if (text.startsWith("+")) return { kind: "add", text };
  return { kind: text.startsWith("-") ? "del" : "", text };
}

function runAt(code: string, at: number, { rules, keywords, anyCase }: CodeFamily): CodeRun {
  for (const [kind, pattern] of rules) {
    const text = matchAt(pattern, code, at);
    if (text) return { kind, text };
  }
  // Whole words, so that "for" is not found in "format".
  const word = matchAt(WORD, code, at);
  if (!word) return { kind: "", text: code.charAt(at) };
  if (CODE_LITERALS.has(word)) return { kind: "num", text: word };
  return { kind: keywords?.has(anyCase ? word.toLowerCase() : word) ? "kw" : "", text: word };
}

function matchAt(pattern: RegExp, code: string, at: number): string {
  pattern.lastIndex = at;
  return pattern.test(code) ? code.slice(at, pattern.lastIndex) : "";
}
