/** One call may wait for several pages. */
export const CALL_LIMIT_MS = 120_000;
/** Room for thirty steps of typed text. */
export const MAX_REQUEST_CHARS = 262_144;
/** Room for a picture of a large page. */
export const MAX_REPLY_CHARS = 32 * 1024 * 1024;
