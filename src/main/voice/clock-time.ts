/** As in "3:07 PM", which is also how the speech model is told of times. */
export function clockTime(at: number): string {
  const time = new Date(at).toLocaleTimeString("en-US", { hour: "numeric", minute: "2-digit" });
  // Newer language data puts a narrow space before AM and PM.
  return time.replaceAll(/\s/g, " ");
}
