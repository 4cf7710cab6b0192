/** The streamed words that a saved block does not cover. When it isn't their beginning, none can be trusted. */
export function afterSavedBlock(liveText: string, savedText: string): string {
  const saved = savedText.trim();
  const words = liveText.trimStart();
  return saved && words.startsWith(saved) ? words.slice(saved.length).trimStart() : "";
}
