const SYMBOLS = new Map([
  ["rightarrow", "→"],
  ["leftarrow", "←"],
  ["ge", "≥"],
  ["geq", "≥"],
  ["le", "≤"],
  ["leq", "≤"],
  ["neq", "≠"],
  ["times", "×"],
]);

/** A formula between two dollars as plain text. One that needs real typesetting stays as it was typed. */
export function simpleMathText(token: string): string {
  const text = token
    .slice(1, -1)
    .replaceAll(/\\text\{([^{}\\]*)\}/g, "$1")
    .replaceAll(/\\([a-z]+)/gi, (command, name: string) => SYMBOLS.get(name) ?? command);
  return /[\\{}^_]/.test(text) ? token : text;
}
