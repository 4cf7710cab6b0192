/** Behaviour that several sections show. */
import { busy, isBusy } from "../busy.ts";
import { type DownloadButton, downloadButton } from "../download-button.ts";
import { h } from "../elements.ts";
import { inlineResult } from "../hud.ts";
import { iconElement } from "../icons.ts";
import { menu } from "../menu.ts";
import { wait } from "../motion.ts";
import { between, find, findAll, onClick } from "./section.ts";

/** One click handler for all sample checkboxes, switches and radios. */
export function toggleSample({ target }: Event): void {
  const control = target instanceof Element && target.closest(".t-choice, .t-switch[role]");
  if (!control || control.matches(":disabled")) return;
  const group = control.closest('[role="radiogroup"]');
  if (!group) control.ariaChecked = String(control.ariaChecked !== "true");
  else for (const radio of findAll(group, ".t-choice")) radio.ariaChecked = String(radio === control);
}

export function wireChoiceButton(
  anchor: HTMLElement,
  labels: string[],
  onChoice?: (index: number) => void,
): void {
  const shown = h("span", {}, labels[0]);
  anchor.ariaHasPopup = "menu";
  anchor.append(shown, iconElement("chevron-updown"));
  anchor.addEventListener("click", ({ detail }) => {
    const items = labels.map((label, index) => ({
      label,
      checked: label === shown.textContent,
      act() {
        shown.textContent = label;
        onChoice?.(index);
      },
    }));
    menu.toggle(anchor, () => menu.open({ anchor, items, placement: "over", keyboard: detail === 0 }));
  });
}

/** The button works for a while, then tells its result in the `.result` of the same root. */
export function wireSlowButton(
  root: HTMLElement,
  selector: string,
  { ms, result }: { ms: number; result: string },
): void {
  const slot = find(root, ".result");
  onClick(root, selector, async (button) => {
    if (isBusy(button)) return;
    slot.replaceChildren();
    await busy(button, ms);
    inlineResult(slot, result);
  });
}

export function simulatedDownload(slot: Element): void {
  let attempt = 0;

  async function run(button: DownloadButton): Promise<void> {
    const own = ++attempt;
    const goesOn = () => own === attempt && button.el.isConnected && button.el.dataset.state !== "idle";
    await wait(800);
    for (let fraction = 0; goesOn(); await wait(150)) {
      fraction += between(0.02, 0.06);
      if (fraction >= 1) return button.done();
      button.setProgress(fraction);
    }
  }

  downloadButton(slot, { onStart: run });
}
