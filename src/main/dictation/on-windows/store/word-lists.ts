/** The Dictionary and the Expansions, as the user changes them. Every refusal is a sentence for the user. */
import type {
  DeveloperPack,
  DictionaryEntry,
  Expansion,
} from "../../../../common/contract/records/dictation-lists.ts";
import { DEVELOPER_PACK, DEVPACK_SOURCE, DEVPACK_VERSION, isDevpack } from "./developer-pack.ts";
import type { DictationFile } from "./dictation-file.ts";
import { type GlobalEntry, globalEntries } from "./global-dictionary.ts";
import { HttpError } from "./http-error.ts";
import {
  cleanField,
  foldAscii,
  foldCase,
  MAX_DICT_FIELD_LEN,
  MAX_EXPANSION_TEXT_LEN,
  MAX_EXPANSION_TRIGGER_LEN,
} from "./limits.ts";

/** What is left out, or null, stays as it is. */
export interface EntryChanges {
  phrase?: string | null;
  replacement?: string | null;
  enabled?: boolean | null;
}

export interface ExpansionChanges {
  trigger?: string | null;
  expandedText?: string | null;
  enabled?: boolean | null;
}

export type WordLists = ReturnType<typeof createWordLists>;

export function createWordLists(file: DictationFile) {
  const { state, change, stamp } = file;

  /** Throws for words that the Dictionary can't hold. */
  function checkEntry(phrase: string, replacement: string, ownId?: number): void {
    if (!phrase) throw new HttpError(400, "Phrase is required");
    if (replacement && replacement.toLowerCase() === phrase.toLowerCase())
      throw new HttpError(400, "Phrase and replacement are the same");
    const clashes = (row: DictionaryEntry) => row.id !== ownId && foldAscii(row.phrase) === foldAscii(phrase);
    if (state().dictionary.some(clashes))
      throw new HttpError(400, `'${phrase}' is already in your dictionary`);
  }

  function checkExpansion(trigger: string, text: string, ownId?: number): void {
    if (!trigger) throw new HttpError(400, "Spoken phrase is required");
    if (!text) throw new HttpError(400, "Expanded text is required");
    if (foldCase(trigger) === foldCase(text))
      throw new HttpError(400, "Spoken phrase and expanded text are the same");
    if (hasTrigger(trigger, ownId)) throw new HttpError(400, `'${trigger}' is already in your expansions`);
  }

  function hasTrigger(trigger: string, exceptId?: number): boolean {
    return state().expansions.some(
      (row) => row.id !== exceptId && foldAscii(row.trigger) === foldAscii(trigger),
    );
  }

  /** False when no row has the id. */
  function remove(list: "dictionary" | "expansions", id: number): boolean {
    if (!state()[list].some((row) => row.id === id)) return false;
    change((all) => {
      const rows: { id: number }[] = all[list];
      rows.splice(
        rows.findIndex((row) => row.id === id),
        1,
      );
    });
    return true;
  }

  return {
    listDictionary: (): DictionaryEntry[] => structuredClone(state().dictionary).reverse(),

    addDictionaryEntry(givenPhrase: string, givenReplacement = ""): Omit<DictionaryEntry, "source"> {
      const phrase = cleanPhrase(givenPhrase);
      const replacement = cleanReplacement(givenReplacement);
      checkEntry(phrase, replacement);
      return change(({ nextId, dictionary }) => {
        const entry: DictionaryEntry = {
          id: nextId.dictionary++,
          phrase,
          replacement,
          enabled: 1,
          created_at: stamp(),
          source: "manual",
          pronunciation_aliases: [],
        };
        dictionary.push(entry);
        return withoutSource(entry);
      });
    },

    updateDictionaryEntry(id: number, changes: EntryChanges): Omit<DictionaryEntry, "source"> {
      const found = state().dictionary.find((entry) => entry.id === id);
      if (!found) throw new HttpError(400, "Entry not found");
      const phrase = isGiven(changes.phrase) ? cleanPhrase(changes.phrase) : found.phrase;
      const replacement = isGiven(changes.replacement)
        ? cleanReplacement(changes.replacement)
        : found.replacement;
      checkEntry(phrase, replacement, id);
      return change(() =>
        withoutSource(Object.assign(found, { phrase, replacement, enabled: enabledBy(changes, found) })),
      );
    },

    deleteDictionaryEntry: (id: number) => remove("dictionary", id),

    globalDictionary: (): GlobalEntry[] => structuredClone(state().globalDictionary),

    /** Takes the place of the whole list, and answers how many entries were kept. */
    setGlobalDictionary(entries: readonly unknown[]): number {
      return change((all) => {
        all.globalDictionary = globalEntries(entries);
        return all.globalDictionary.length;
      });
    },

    listExpansions: (): Expansion[] => structuredClone(state().expansions).reverse(),

    addExpansion(givenTrigger: string, givenText: string): Expansion {
      const trigger = cleanTrigger(givenTrigger);
      const expanded_text = cleanText(givenText);
      checkExpansion(trigger, expanded_text);
      return change(({ nextId, expansions }) => {
        const id = nextId.expansion++;
        const row: Expansion = {
          id,
          trigger,
          expanded_text,
          enabled: 1,
          created_at: stamp(),
          source: "manual",
        };
        expansions.push(row);
        return { ...row };
      });
    },

    updateExpansion(id: number, changes: ExpansionChanges): Expansion {
      const found = state().expansions.find((row) => row.id === id);
      if (!found) throw new HttpError(400, "Expansion not found");
      const trigger = isGiven(changes.trigger) ? cleanTrigger(changes.trigger) : found.trigger;
      const expanded_text = isGiven(changes.expandedText)
        ? cleanText(changes.expandedText)
        : found.expanded_text;
      checkExpansion(trigger, expanded_text, id);
      const hasNewWords = trigger !== found.trigger || expanded_text !== found.expanded_text;
      // A row of the pack that the user has rewritten is theirs, and stays when the pack goes.
      const source = hasNewWords && found.source.startsWith("devpack") ? "manual" : found.source;
      return change(() => ({
        ...Object.assign(found, { trigger, expanded_text, source, enabled: enabledBy(changes, found) }),
      }));
    },

    deleteExpansion: (id: number) => remove("expansions", id),

    developerPackInfo: (): DeveloperPack => ({
      version: DEVPACK_VERSION,
      total: DEVELOPER_PACK.length,
      installed: state().expansions.filter(isDevpack).length,
      entries: structuredClone(DEVELOPER_PACK),
    }),

    /** Adds the developer pack, without the phrases for which the user has an expansion already. */
    addDeveloperPack(): { added: Expansion[]; skipped: number } {
      return change(({ nextId, expansions }) => {
        const created_at = stamp();
        const added = DEVELOPER_PACK.filter(({ trigger }) => !hasTrigger(trigger)).map(
          (entry): Expansion => ({
            id: nextId.expansion++,
            ...entry,
            enabled: 1,
            created_at,
            source: DEVPACK_SOURCE,
          }),
        );
        expansions.push(...added);
        return { added: structuredClone(added), skipped: DEVELOPER_PACK.length - added.length };
      });
    },

    removeDeveloperPack(): { deleted: number } {
      const deleted = state().expansions.filter(isDevpack).length;
      if (deleted > 0)
        change((all) => {
          all.expansions = all.expansions.filter((row) => !isDevpack(row));
        });
      return { deleted };
    },
  };
}

const cleanPhrase = (text: string) => cleanField(text, "Phrase", MAX_DICT_FIELD_LEN);
const cleanReplacement = (text: string) => cleanField(text, "Replacement", MAX_DICT_FIELD_LEN);
const cleanTrigger = (text: string) => cleanField(text, "Spoken phrase", MAX_EXPANSION_TRIGGER_LEN);
const cleanText = (text: string) => cleanField(text, "Expanded text", MAX_EXPANSION_TEXT_LEN);

function isGiven(value: string | null | undefined): value is string {
  return value !== undefined && value !== null;
}

function enabledBy({ enabled }: { enabled?: boolean | null }, row: { enabled: 0 | 1 }): 0 | 1 {
  return (enabled ?? row.enabled) ? 1 : 0;
}

function withoutSource({ source: _, ...entry }: DictionaryEntry): Omit<DictionaryEntry, "source"> {
  return structuredClone(entry);
}
