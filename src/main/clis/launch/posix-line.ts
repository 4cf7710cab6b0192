/** Lines of quoted words, for a shell to read. */

export function shellQuote(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}

export function quoteLine(words: readonly string[]): string {
  return words.map(shellQuote).join(" ");
}
