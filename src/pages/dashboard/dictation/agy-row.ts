/**
 * Windows dictates through agy, so agy has to be installed and signed in. The row shows only when it isn't.
 */
import { answerOf } from "../../shared/main-answers.ts";
import type { Dashboard } from "../../shared/screen.ts";
import { row, rowButton, setDescription } from "../../shared/settings-rows.ts";

export function agyRow({ showView }: Pick<Dashboard, "showView">): {
  element: HTMLElement;
  show(): void;
  hide(): void;
} {
  const { request, onChange } = window.zpWindowsDictation;
  const button = rowButton("", () => showView("settings", "agents"));
  const element = row({ title: "agy", hidden: true }, button);
  let isShown = false;
  let isChecking = false;

  async function check(): Promise<void> {
    // One check at a time, since agy takes a few seconds to answer.
    if (isChecking) return;
    isChecking = true;
    const answer = await answerOf(request({ action: "agy" }));
    isChecking = false;
    if (!answer.ok || !("agy" in answer)) return;
    const { installed, signedIn } = answer.agy;
    // `signedIn` may be unknown, which is no reason to send the user anywhere.
    element.hidden = installed && signedIn !== false;
    button.textContent = installed ? "Sign in to agy" : "Install agy";
    setDescription(
      element,
      installed
        ? "agy is signed out. Sign in so dictation can hear you."
        : "agy is not installed. Dictation needs it to hear you.",
    );
  }

  // The user may come back from signing in.
  window.addEventListener("focus", () => isShown && void check());
  onChange(({ state, error }) => {
    if (state === "error" && /sign|install/i.test(error)) void check();
  });

  return {
    element,
    show() {
      isShown = true;
      void check();
    },
    hide() {
      isShown = false;
    },
  };
}
