/** The words of `tamsel-job` that start a command which this pattern of an agent's own rules names. */
export function asJob(pattern: string): string[] {
  // One that begins with a star stands for everything, or matches those words by itself.
  if (!/^[^*?\s]/.test(pattern)) return [];
  if (pattern.startsWith("tamsel-job")) return [pattern];
  // A single word may be a part of others, also in the job's label.
  const [word] = /^[\w-]+(?= ?\*?$)/.exec(pattern) ?? [];
  if (word) return [" ", "'", '"'].map((before) => `tamsel-job*${before}${word} *`);
  return [`tamsel-job*${pattern.replace(/ ?\*?$/, "*")}`];
}
