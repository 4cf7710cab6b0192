import { type CreateScreen, notBuiltYet, screenNote } from "../shared/screen.ts";

/** Says that a screen is still to come. */
export function unbuiltScreen(title: string): CreateScreen {
  return (place) => {
    place.append(screenNote(notBuiltYet(title)));
    return {};
  };
}
