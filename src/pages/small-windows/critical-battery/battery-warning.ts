/** Stays until somebody dismisses it or plugs in. */
import { setText } from "../../design/elements.ts";
import { buildNotice } from "../../shared/notice.ts";

export function buildBatteryWarning(): HTMLElement {
  const { element, title, body, action, close } = buildNotice("Got it");
  element.classList.add("t-notice--stays");
  element.dataset.tone = "attention";
  close.remove();
  setText(title, "Battery almost empty");
  setText(body, "Plug in your computer now.");
  element.querySelector(".t-notice__text")!.role = "alert";
  action.addEventListener("click", () => void window.zpCriticalBattery.dismiss());
  window.zpCriticalBattery.onState(({ percentage }) => {
    setText(title, percentage === null ? "Battery almost empty" : `${percentage}% battery left`);
  });
  return element;
}
