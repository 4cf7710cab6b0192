/** What the stand-in for the system's `open` says before the words that it was given. */
export const OPEN_MODE_FLAG = "--as-open";
