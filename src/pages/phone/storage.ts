/** What the browser stores for this page. If it refuses to, the page works without. */
export function readKept(store: Storage, key: string): string {
  try {
    return store.getItem(key) ?? "";
  } catch {
    return "";
  }
}

export function keep(store: Storage, key: string, value: string): void {
  try {
    if (value) store.setItem(key, value);
    else store.removeItem(key);
  } catch {
    // Without storage, a value lasts only until the page is closed.
  }
}

const draftKey = (chatId: string) => `tamsel-remote-draft:${chatId}`;

export const readDraft = (chatId: string): string => readKept(sessionStorage, draftKey(chatId));
export const keepDraft = (chatId: string, text: string): void => keep(sessionStorage, draftKey(chatId), text);
