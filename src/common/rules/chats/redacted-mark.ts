/** What a chat holds in the place of a secret. A message with it can't be sent again: the secret is gone. */
export const REDACTED_MARK = "••••••";
