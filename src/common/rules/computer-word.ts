/** What a sentence calls the user's computer: "this Mac", "your PC". */
export function computerWord(os: string): "Mac" | "PC" | "computer" {
  if (os === "darwin") return "Mac";
  return os === "win32" ? "PC" : "computer";
}
