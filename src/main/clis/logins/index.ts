export { accountFor, isTrustedInTerminal } from "./agent-account.ts";
export { DEFAULT_ID, ProfileStore } from "./agent-profiles.ts";
export { registerLoginOperations } from "./login-operations.ts";
export { type AgentLogins, createLoginsFace } from "./logins-face.ts";
