/** The most of a chat's notes that is stored, and so the most that their box takes. */
export const NOTES_STORE_MAX_CHARS = 100_000;
