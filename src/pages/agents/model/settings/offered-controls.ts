import { ownState } from "../own-state.ts";

/** Controls whose work the main process does. Each stays out of sight until it can. */
export const offers = ownState(() => ({ dictation: false }));
