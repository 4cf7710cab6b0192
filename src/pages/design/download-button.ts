import { h } from "./elements.ts";
import { inlineIconElement } from "./icons.ts";
import { ringElement } from "./markup.ts";
import { after } from "./motion.ts";

export interface DownloadOptions {
  label?: string;
  doneLabel?: string;
  onStart?: (button: DownloadButton) => void;
  onCancel?: () => void;
  onDone?: () => void;
}

export interface DownloadButton {
  el: HTMLButtonElement;
  setProgress(fraction: number): void;
  reset(): void;
  done(): void;
}

/** Time for the ring to finish filling. */
const FINISH_MS = 420;

/** Fills a slot with a button that becomes a progress ring. The page does the download; the button only shows it. */
export function downloadButton(slot: Element, options: DownloadOptions = {}): DownloadButton {
  const { label = "Download", doneLabel = "Installed", onStart, onCancel, onDone } = options;
  const ring = ringElement(0, "t-dl__ring");
  const el = h(
    "button",
    { type: "button", class: "t-dl", click: press },
    h("span", { class: "t-dl__label" }, label),
    ring,
    h("span", { class: "t-dl__stop" }),
  );
  const button = { el, setProgress, reset, done };
  let finished = false;

  function press(): void {
    if (finished) return;
    if (el.dataset.state === "idle") {
      enter("waiting", "Cancel download");
      onStart?.(button);
    } else {
      reset();
      onCancel?.();
    }
  }

  function enter(state: "idle" | "waiting", words: string): void {
    el.dataset.state = state;
    el.dataset.tip = words;
    el.ariaLabel = words;
  }

  function setProgress(fraction: number): void {
    if (el.dataset.state === "waiting") el.dataset.state = "loading";
    ring.style.setProperty("--p", String(Math.max(0, Math.min(fraction, 1))));
  }

  function reset(): void {
    enter("idle", label);
    setProgress(0);
  }

  function done(): void {
    if (finished) return;
    finished = true;
    setProgress(1);
    after(FINISH_MS, () => {
      el.replaceWith(
        h("span", { class: "t-installed", role: "status" }, inlineIconElement("check", 14), doneLabel),
      );
      onDone?.();
    });
  }

  reset();
  slot.replaceChildren(el);
  return button;
}
