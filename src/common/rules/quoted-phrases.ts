/** A command never sees the quotes. Arguments are phrases of their own when one holds a space, and else one sentence. */
export function quotedPhrases(args: readonly string[]): string[] {
  const words = args.flatMap((word) => word.trim() || []);
  return words.length === 0 || words.some((word) => /\s/.test(word)) ? words : [words.join(" ")];
}
