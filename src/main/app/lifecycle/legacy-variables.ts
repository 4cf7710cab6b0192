const EARLIER_PREFIX = "QUENBAR_";

/** Variables named after the earlier product keep working. One that has its new name too, even empty, yields to it. */
export function copyLegacyVariables(env: Record<string, string | undefined>): void {
  for (const [name, value] of Object.entries(env)) {
    if (name.startsWith(EARLIER_PREFIX)) env[`TAMSEL_${name.slice(EARLIER_PREFIX.length)}`] ??= value;
  }
}
