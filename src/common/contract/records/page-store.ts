/** One of the page store's keys, as the main process keeps a copy of it. */
export interface KeptKey {
  /** Null for a key that was removed. */
  text: string | null;
  /** Counts the key's changes, so that the newer of the store and the copy can be told. */
  revision: number;
}

export type KeptKeys = Record<string, KeptKey>;
