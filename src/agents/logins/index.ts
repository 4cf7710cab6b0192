export { accountFor } from "./agent-account.ts";
export { statusFor } from "./agent-auth.ts";
export { DEFAULT_ID, ProfileStore, type ProfileStoreParts } from "./agent-profiles.ts";
export { type LoginParts, registerLoginOperations } from "./login-operations.ts";
export { type AgentLogins, createLoginsFace } from "./logins-face.ts";
