/** The way from the view to the dashboard's other screens. */
import type { Dashboard } from "../../../shared/screen.ts";

let show: Dashboard["showView"] = async () => {};

/** Called once at start-up, with the dashboard's function for it. */
export function showScreensWith(showView: typeof show): void {
  show = showView;
}

export const showScreen: typeof show = (name, tab) => show(name, tab);
