/**
 * The phrases that a command was given. The shell has taken their quotes away: if one argument holds a space,
 * each was a phrase, and otherwise all of them are the words of one.
 */
export function quotedPhrases(args: readonly string[]): string[] {
  const words = args.flatMap((word) => word.trim() || []);
  return words.length === 0 || words.some((word) => /\s/.test(word)) ? words : [words.join(" ")];
}
