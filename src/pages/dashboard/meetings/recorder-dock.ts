/** The call that is being recorded: how long it lasts, and a meter that moves when somebody speaks. */
import { h, setText } from "../../design/elements.ts";
import { reducedMotion } from "../../design/motion.ts";
import { here } from "../../shared/platform-words.ts";

const BARS = 18;
const FRAME_MS = 90;
const FADE = 0.86;

export interface RecorderDock {
  element: HTMLElement;
  /** Called when somebody speaks. */
  heard(): void;
  setTime(text: string): void;
  /** The meter runs only while the dock is seen. */
  show(isShown: boolean): void;
}

export function createRecorderDock(stopButton: HTMLElement): RecorderDock {
  const time = h("b", {}, "Recording");
  const bars = Array.from({ length: BARS }, () => h("i"));
  const element = h(
    "div",
    { class: "meeting-dock", role: "group", "aria-label": "Recording in progress", hidden: true },
    h("i", { class: "t-dot t-dot--live" }),
    time,
    h("span", { class: "meeting-dock-note" }, here("Transcribing on this Mac")),
    h("span", { class: "meeting-meter", "aria-hidden": "true" }, ...bars),
    stopButton,
  );
  let energy = 0;
  let timer: number | undefined;

  function step(): void {
    energy *= FADE;
    const now = Date.now();
    bars.forEach((bar, index) => {
      const shape = 0.55 + 0.45 * Math.abs(Math.sin(now / 240 + 0.8 * index));
      const height = 4 + Math.round(16 * energy * shape * (0.6 + 0.4 * Math.random()));
      if (bar.style.height !== `${height}px`) bar.style.height = `${height}px`;
    });
  }

  return {
    element,
    heard() {
      energy = 1;
    },
    setTime: (text) => setText(time, text),
    show(isShown) {
      element.hidden = !isShown;
      if (isShown && timer === undefined && !reducedMotion()) timer = window.setInterval(step, FRAME_MS);
      if (isShown) return;
      clearInterval(timer);
      timer = undefined;
      energy = 0;
    },
  };
}
