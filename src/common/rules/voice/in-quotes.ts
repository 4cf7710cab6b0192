/** In double quotes, which nothing inside the text can end. For names and wishes that the speech model is told of. */
export const inQuotes = (text: string) => `"${text.replaceAll('"', "'")}"`;

/** Longer words of somebody else's, between two lines of quotes that nothing inside can close. */
export const inQuotedLines = (text: string) => `"""\n${text.replaceAll('"""', "'''")}\n"""`;
