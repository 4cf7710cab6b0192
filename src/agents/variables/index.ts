export { MASK, type Redactor, redactor, type StreamMasker } from "../../rules/redactor.ts";
export { EnvStore, type EnvStoreParts } from "./agent-env.ts";
export { chatScopes, type Scope } from "./env-scopes.ts";
export { registerVariableOperations } from "./variable-operations.ts";
