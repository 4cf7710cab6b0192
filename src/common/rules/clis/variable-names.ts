/** Which environment variables may be shown as they are. */

const PLAIN_NAME = /^(PORT|HOST|NODE_ENV|ENV|ENVIRONMENT|DEBUG|LOG_LEVEL|TZ|LANG|LC_ALL)$/i;
const PLAIN_ENDING = /_(ENABLED|DISABLED|PORT|HOST|REGION|MODE|LEVEL|TIMEOUT|LIMIT)$/i;

export function isValidName(name: string): boolean {
  return /^[A-Za-z_]\w*$/.test(name);
}

/** Any other name starts as a secret: a setting taken for a secret is cheap to correct, the reverse shows a key. */
export function looksPlain(name: string): boolean {
  return PLAIN_NAME.test(name) || PLAIN_ENDING.test(name);
}
