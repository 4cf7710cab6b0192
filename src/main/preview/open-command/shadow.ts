/** The first word that `tamsel-open` gets when it runs in the place of the system's `open`. */
export const OPEN_MODE_FLAG = "--as-open";
