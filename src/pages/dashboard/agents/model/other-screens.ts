/** The way from the view to the dashboard's other screens. */
import type { Dashboard } from "../../../shared/screen.ts";

let show: Dashboard["showView"] = async () => {};

/** The start-up names who shows them. */
export function showScreensWith(showView: typeof show): void {
  show = showView;
}

export const showScreen: typeof show = (name, tab) => show(name, tab);
