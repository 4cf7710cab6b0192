/** Line breaks and runs of blanks become one blank each. */
export const oneLine = (text: string): string => text.replaceAll(/\s+/g, " ").trim();

/** The leading words that fit. A word is cut only where it is longer than that by itself. */
export function leadingWords(text: string, maxChars: number): string {
  const fits = text.slice(0, maxChars);
  const end = /\s/.test(text.charAt(maxChars)) || text.length <= maxChars ? -1 : fits.search(/\s+\S*$/);
  return (end > 0 ? fits.slice(0, end) : fits).trimEnd();
}
