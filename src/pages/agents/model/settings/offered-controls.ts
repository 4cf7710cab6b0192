import { ownState } from "../own-state.ts";

/**
 * Controls whose work the main process does. Each stays out of sight until it can: a review that never comes would
 * only mislead.
 */
export const offers = ownState(() => ({ review: false, dictation: false }));
