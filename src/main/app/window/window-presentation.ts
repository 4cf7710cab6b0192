/**
 * Showing a window the plain way drags the user over to its desktop. Only their own action may do that; whatever the
 * app decides by itself waits until they come back.
 */

export interface PresentationState {
  userAsked: boolean;
  appActive: boolean;
  windowVisible: boolean;
  minimized: boolean;
}

export function presentationPlan(state: PresentationState): "activate" | "show-inactive" | "none" {
  if (state.userAsked || state.appActive) return "activate";
  return state.windowVisible || state.minimized ? "none" : "show-inactive";
}
