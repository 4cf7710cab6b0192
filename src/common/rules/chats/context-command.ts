/** The app answers it itself, with a card: it is no message, and begins no turn. */
export function isContextCommand(text: string): boolean {
  return text.trim().toLowerCase() === "/context";
}
