/** The words of `tamsel-job` that start a command which this pattern of an agent's own rules names. */
export function asJob(pattern: string): string[] {
  // One that begins with a star stands for everything, or matches those words by itself.
  if (!/^[^*?\s]/.test(pattern)) return [];
  if (pattern.startsWith("tamsel-job")) return [pattern];
  const command = pattern.replace(/ ?\*?$/, "");
  // As a part of another word it means something else, such as in "pnpm install" or in the job's label.
  const end = /^[\w-]+$/.test(command) ? " *" : "*";
  return [" ", "\n", "'", '"'].map((before) => `tamsel-job*${before}${command}${end}`);
}
