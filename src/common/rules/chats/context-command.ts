/** The app answers "/context" itself, with a card. It is no message, and begins no turn. */
export function isContextCommand(text: string): boolean {
  return text.trim().toLowerCase() === "/context";
}
