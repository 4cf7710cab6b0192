import { isSecondClick } from "../design/double-click.ts";
import { h } from "../design/elements.ts";
import { parseMarkup } from "../design/markup-text.ts";
import type { MessageLine } from "./form-parts.ts";
import { prettyAuthError } from "./sign-in-checks.ts";

const MARK = `<svg class="auth-google-mark" viewBox="0 0 24 24" fill="none" stroke-width="4" aria-hidden="true">
  <path stroke="#ea4335" d="M18.2 5.5A9 9 0 0 0 4 7.9"/>
  <path stroke="#fbbc05" d="M4 7.9a9 9 0 0 0 0 8.2"/>
  <path stroke="#34a853" d="M4 16.1a9 9 0 0 0 13.9 2.7"/>
  <path stroke="#4285f4" d="M17.9 18.8A9 9 0 0 0 21 12.2h-9"/>
</svg>`;

/** While the user is in their browser, the same button cancels. */
export function googleButton(message: MessageLine, proceedAfterSignIn: () => Promise<string>): HTMLElement {
  const { zp } = window;
  const label = h("span", { class: "t-btn__label" });
  let attempt = 0;
  let isWaiting = false;

  function setWaiting(waiting: boolean, text: string, tone?: "news"): void {
    isWaiting = waiting;
    label.textContent = waiting ? "Cancel sign-in" : "Continue with Google";
    message.say(text, tone);
  }

  async function begin(): Promise<void> {
    const mine = ++attempt;
    setWaiting(true, "Finish signing in in your browser.", "news");
    let problem: string;
    try {
      const answer = await zp.signInGoogle();
      if (mine !== attempt) return;
      problem = answer.ok ? await proceedAfterSignIn() : prettyAuthError(answer.error);
    } catch {
      problem = "Google sign-in failed. Try again.";
    }
    if (mine === attempt) setWaiting(false, problem);
  }

  function cancel(): void {
    attempt += 1;
    zp.cancelGoogleSignIn().catch(() => {});
    setWaiting(false, "Sign-in cancelled. Try again when you are ready.", "news");
  }

  setWaiting(false, "");
  const click = (event: MouseEvent) => isSecondClick(event) || (isWaiting ? cancel() : begin());
  return h(
    "button",
    { type: "button", class: "t-btn t-btn--lg t-btn--block auth-google", click },
    parseMarkup(MARK),
    label,
  );
}
