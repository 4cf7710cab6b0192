/** What dictation keeps where no backend program does: history, word lists and two switches, in one file. */
import { createDictationFile, type DictationFileOptions } from "./dictation-file.ts";
import { createHistory, MAX_HISTORY_ROWS } from "./history.ts";
import { applyWords } from "./rewriting.ts";
import { createStoreRoutes } from "./routes.ts";
import { createSwitches } from "./switches.ts";
import { createWordLists } from "./word-lists.ts";

export type DictationStore = ReturnType<typeof createDictationStore>;

/** Throws when there is a file that can't be read. */
export function createDictationStore(
  options: DictationFileOptions & {
    /** How many dictations the history keeps. */
    maxHistory?: number;
  },
) {
  const file = createDictationFile(options);
  const switches = createSwitches(file);
  const history = createHistory(file, options.maxHistory ?? MAX_HISTORY_ROWS);
  return {
    continuous: switches.continuous,
    autoEnter: switches.autoEnter,
    logDictation: history.logDictation,
    /** The words to paste for those that were heard, and what changed them. */
    applyWords: (heard: string) => applyWords(heard, file.state()),
    handle: createStoreRoutes(switches, history, createWordLists(file)),
  };
}
