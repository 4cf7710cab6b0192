/** Every launch is written as one line of single-quoted words. A shell reads it back, or on Windows this module. */
import type { ShellCommand } from "./launch-rules.ts";

const NEEDS_A_SHELL = ';|&<>$`"\n\r()*?\\';
const PATH_EXPORT = /^export PATH=(?:'[^']*'(?:\\''[^']*')*|\S+); /;

export function shellQuote(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}

export function quoteLine(words: readonly string[]): string {
  return words.map(shellQuote).join(" ");
}

export function withPathExport(line: string, pathValue: string): string {
  return pathValue ? `export PATH=${shellQuote(pathValue)}; ${line}` : line;
}

function stripPathExport(line: string): string {
  return line.replace(PATH_EXPORT, "");
}

/** Throws for a line that is empty or that only a shell could run. */
export function commandForLine(line: string): ShellCommand {
  const [command, ...args] = splitPosixLine(stripPathExport(line));
  if (command === undefined) throw new Error("Empty agent launch line");
  return { command, args };
}

export function splitPosixLine(line: string): string[] {
  const words: string[] = [];
  let word: string | null = null;
  for (let at = 0; at < line.length; ) {
    if (line[at] === " " || line[at] === "\t") {
      if (word !== null) words.push(word);
      word = null;
      at++;
      continue;
    }
    const { text, next } = pieceAt(line, at);
    word = (word ?? "") + text;
    at = next;
  }
  return word === null ? words : [...words, word];
}

function pieceAt(line: string, at: number): { text: string; next: number } {
  const character = line.charAt(at);
  if (character === "'") {
    const end = line.indexOf("'", at + 1);
    if (end < 0) throw new Error("Unclosed quote in an agent launch line");
    return { text: line.slice(at + 1, end), next: end + 1 };
  }
  if (line.startsWith("\\'", at)) return { text: "'", next: at + 2 };
  if (NEEDS_A_SHELL.includes(character)) {
    throw new Error(
      `An agent launch line needs a shell for "${character}", which Tamsel does not use on Windows`,
    );
  }
  return { text: character, next: at + 1 };
}
