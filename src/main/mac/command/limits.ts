/** The app itself waits up to 12 s for a list, or for an app to start. */
export const CALL_LIMIT_MS = 30_000;
export const MAX_REQUEST_CHARS = 16_384;
export const MAX_REPLY_CHARS = 1024 * 1024;
