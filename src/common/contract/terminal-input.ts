/** How much text the main process types into a terminal for one notice. It drops what comes after. */
export const TERMINAL_WRITE_CHARS = 65_536;

/** Cuts what was typed or pasted into texts that each fit one notice. */
export function terminalInputPieces(data: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < data.length; ) {
    let end = start + TERMINAL_WRITE_CHARS;
    // Half a surrogate pair would reach the terminal as a replacement character.
    if (isPairAt(data, end - 1)) end -= 1;
    pieces.push(data.slice(start, end));
    start = end;
  }
  return pieces;
}

function isPairAt(text: string, index: number): boolean {
  return (text.codePointAt(index) ?? 0) > 0xffff;
}
