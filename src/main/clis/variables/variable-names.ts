import { LOGIN_VARIABLES } from "../../../common/rules/clis/agent-clis.ts";

/** The app sets these itself, or they would move an agent's programs or its login. */
const RESERVED_NAMES = new Set([
  "PATH",
  "HOME",
  "SHELL",
  "USER",
  "LOGNAME",
  "TMPDIR",
  "TAMSEL_CONNECTORS_SOCKET",
  "TAMSEL_CONNECTORS_CAPABILITY",
  ...LOGIN_VARIABLES,
]);

export function isReservedName(name: string): boolean {
  return RESERVED_NAMES.has(name.toUpperCase());
}
