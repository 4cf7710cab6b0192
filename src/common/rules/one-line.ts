/** Line breaks and runs of blanks become one blank each. */
export const oneLine = (text: string): string => text.replaceAll(/\s+/g, " ").trim();
