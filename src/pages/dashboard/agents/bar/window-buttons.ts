/** macOS's window buttons don't grow with the page, so the main process is told where the toolbar's middle is. */
import { viewIsShown } from "../model/frame.ts";
import type { ViewPart } from "../model/view-part.ts";

export const windowButtons: ViewPart = { start: alignWindowButtons };

export function alignWindowButtons(): void {
  const toolbar = document.querySelector(".agent-crumb");
  if (!toolbar || window.zpDash.platform !== "darwin") return;
  let isScheduled = false;

  const schedule = () => {
    if (isScheduled) return;
    isScheduled = true;
    requestAnimationFrame(() => {
      isScheduled = false;
      window.zpDash.alignWindowButtons(viewIsShown() ? middleOf(toolbar) : null);
    });
  };

  new MutationObserver(schedule).observe(document.body, { attributeFilter: ["class"] });
  // It also reports once at the start.
  new ResizeObserver(schedule).observe(toolbar, { box: "border-box" });
  window.addEventListener("resize", schedule);
}

function middleOf(toolbar: Element): number {
  const { paddingTop, paddingBottom } = getComputedStyle(toolbar);
  const height = toolbar.getBoundingClientRect().height;
  return (height + Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom)) / 2;
}
