/** The rows of the Dictionary and of the Expansions, as the dictation routes answer them. */

export interface DictionaryEntry {
  id: number;
  /** The words as they are heard. */
  phrase: string;
  /** What is written in their place. Empty for a word that is only taught. */
  replacement: string;
  enabled: 0 | 1;
  created_at: string;
  source: string;
  pronunciation_aliases: string[];
}

export interface Expansion {
  id: number;
  /** The spoken phrase. */
  trigger: string;
  expanded_text: string;
  enabled: 0 | 1;
  created_at: string;
  /** "manual", or the developer pack and its version. */
  source: string;
}

export interface DeveloperPack {
  version: string;
  total: number;
  /** How many of the user's expansions came from a pack. */
  installed: number;
  entries: Pick<Expansion, "trigger" | "expanded_text">[];
}
