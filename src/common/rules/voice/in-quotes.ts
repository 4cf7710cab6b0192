/** In double quotes, which nothing inside the text can end. For names and wishes that the speech model is told of. */
export const inQuotes = (text: string) => `"${text.replaceAll('"', "'")}"`;
