/**
 * Some mice send Ctrl with an arrow for Back and Forward, and macOS may take that before the page sees it. The main
 * process catches these keys, but only the ones that would open a chat now.
 */
import { readNavigation } from "../../../shared/chat-navigation.ts";
import { viewIsShown } from "../model/frame.ts";
import { switchingIsBlocked } from "../model/popups.ts";

export function followArrowKeys(): void {
  let told = "";
  let isDue = false;

  async function tell(): Promise<void> {
    isDue = false;
    const wanted = { enabled: viewIsShown() && !switchingIsBlocked(), prefs: readNavigation() };
    const text = JSON.stringify(wanted);
    if (text === told) return;
    told = text;
    await window.zpDash.syncChatNavigation(wanted).catch(() => {
      told = "";
    });
  }
  const ask = () => {
    if (!isDue) requestAnimationFrame(tell);
    isDue = true;
  };

  // An edited name takes the focus, a dialog joins the body, and another screen changes the body's classes.
  for (const type of ["focusin", "focusout"]) window.addEventListener(type, ask);
  new MutationObserver(ask).observe(document.body, { childList: true, attributeFilter: ["class"] });
  ask();

  window.zpDash.onChatNavigationKey(({ code }) => {
    const press = { code, key: code, ctrlKey: true, bubbles: true, cancelable: true };
    (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent("keydown", press));
  });
}
