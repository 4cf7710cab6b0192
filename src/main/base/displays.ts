import type { Display, Screen } from "../../platform/desktop.ts";

/** The display that the user works on: the pointer's, or the primary one where the pointer's place isn't known. */
export async function activeDisplay(
  screen: Pick<Screen, "cursor" | "nearestPoint" | "primary">,
): Promise<Display> {
  const pointer = await screen.cursor();
  return pointer ? screen.nearestPoint(pointer) : screen.primary();
}
