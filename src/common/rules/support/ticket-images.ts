/** What may be attached to a ticket. The page checks for the user's sake, and the main process again for its own. */

export const TICKET_ATTACH_TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif"];
export const TICKET_ATTACH_MAX_BYTES = 5 * 1024 * 1024;
