import { LOGIN_VARIABLES } from "../../rules/agents/agent-clis.ts";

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

const PLAIN_NAME = /^(PORT|HOST|NODE_ENV|ENV|ENVIRONMENT|DEBUG|LOG_LEVEL|TZ|LANG|LC_ALL)$/i;
const PLAIN_ENDING = /_(ENABLED|DISABLED|PORT|HOST|REGION|MODE|LEVEL|TIMEOUT|LIMIT)$/i;

export function isValidName(name: string): boolean {
  return /^[A-Za-z_]\w*$/.test(name);
}

export function isReservedName(name: string): boolean {
  return RESERVED_NAMES.has(name.toUpperCase());
}

/** Any other name starts as a secret: a setting taken for a secret is cheap to correct, the reverse shows a key. */
export function looksPlain(name: string): boolean {
  return PLAIN_NAME.test(name) || PLAIN_ENDING.test(name);
}
