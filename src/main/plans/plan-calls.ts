/** What a tool's row says about the plan. Agents chain their calls, and join them with other work. */

/** Whether a tool's row does nothing but keep the plan. Then the plan's card says it all. */
export function isPlanCall(detail: string): boolean {
  const parts = commandParts(detail);
  return parts.length > 0 && parts.every((part) => /^tamsel-plan(\s|$)/.test(part));
}

/** The number of the last step that the command starts, or 0. Claude shows a row before its command has run. */
export function startedStep(detail: string): number {
  const numbers = commandParts(detail).flatMap(
    (part) => /^tamsel-plan\s+start\s+(\d+)$/.exec(part)?.[1] ?? [],
  );
  return Number(numbers.at(-1) ?? 0);
}

/** What the shell runs one after another, with quoted words emptied. None for a line that does more than that. */
function commandParts(detail: string): string[] {
  if (!detail.includes("tamsel-plan")) return [];
  const line = commandOf(detail).replace(/"(?:\\.|[^"\\])*"|'[^']*'/gs, '""');
  if (/[|`\n]|\$\(/.test(line)) return [];
  const parts = line.split(/&&|;/).flatMap((part) => part.trim() || []);
  while (parts.length > 1 && /^cd\s/.test(parts[0]!)) parts.shift();
  return parts;
}

/** Claude adds a description behind the command, and Codex wraps it in a shell. */
function commandOf(detail: string): string {
  const command = detail
    .split(/\s·\s/)[0]!
    .trim()
    .replace(/^(\S*\/)?(sh|bash|zsh)\s+-l?c\s+/, "");
  const [, quote, inner] = /^(["'])(.*)\1$/s.exec(command) ?? [];
  return (quote === '"' ? inner!.replaceAll('\\"', '"') : (inner ?? command)).trim();
}
