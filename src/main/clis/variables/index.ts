export { MASK, type Redactor, redactor } from "../../../common/rules/redactor.ts";
export { EnvStore } from "./agent-env.ts";
export { chatScopes } from "./env-scopes.ts";
export { registerVariableOperations } from "./variable-operations.ts";
