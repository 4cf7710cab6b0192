/** From an agent's rule for a command: the patterns of the `tamsel-job` lines that start that command. */
export function asJob(pattern: string): string[] {
  // A pattern that begins with a star stands for everything, or matches those lines by itself.
  if (!/^[^*?\s]/.test(pattern)) return [];
  if (pattern.startsWith("tamsel-job")) return [pattern];
  const command = pattern.replace(/ ?\*?$/, "");
  // Not inside another word: "pnpm install" isn't "npm install", and the label "Format" runs no "rm".
  const end = /^[\w-]+$/.test(command) ? " *" : "*";
  return [" ", "\n", "'", '"'].map((before) => `tamsel-job*${before}${command}${end}`);
}
