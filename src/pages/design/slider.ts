import { h } from "./elements.ts";

export interface SliderOptions {
  min?: number;
  max?: number;
  value?: number;
  step?: number;
  /** Called on every press, move and key, even when the value stays the same. */
  onInput?: (value: number) => void;
}

const KNOB_PX = 20;

export function slider(
  el: HTMLElement,
  { min = 0, max = 100, value = 50, step = 1, onInput }: SliderOptions = {},
) {
  const range = max - min;
  const page = range / 10;
  const keySteps: Record<string, number> = {
    ArrowRight: step,
    ArrowUp: step,
    ArrowLeft: -step,
    ArrowDown: -step,
    PageUp: page,
    PageDown: -page,
    Home: -Infinity,
    End: Infinity,
  };

  function set(wanted: number, fire = true): void {
    // Rounding to twelve digits removes the floating-point error of steps such as 0.1.
    const stepped = Number((Math.round(wanted / step) * step).toPrecision(12));
    const now = Math.max(min, Math.min(stepped, max));
    el.style.setProperty("--v", String(range > 0 ? (now - min) / range : 0));
    el.ariaValueNow = String(now);
    if (fire) onInput?.(now);
  }

  function follow({ clientX }: PointerEvent): void {
    const { left, width } = el.getBoundingClientRect();
    const fraction = (clientX - left - KNOB_PX / 2) / (width - KNOB_PX);
    set(min + Math.max(0, Math.min(fraction, 1)) * range);
  }

  el.classList.add("t-slider");
  Object.assign(el, { role: "slider", tabIndex: 0, ariaValueMin: String(min), ariaValueMax: String(max) });
  if (!el.querySelector(".t-slider__track"))
    el.replaceChildren(
      h("span", { class: "t-slider__track" }, h("span", { class: "t-slider__fill" })),
      h("span", { class: "t-slider__knob" }),
    );
  el.addEventListener("pointerdown", (event) => {
    if (event.button !== 0) return;
    el.setPointerCapture(event.pointerId);
    el.classList.add("is-dragging");
    follow(event);
  });
  el.addEventListener("pointermove", (event) => el.classList.contains("is-dragging") && follow(event));
  for (const end of ["pointerup", "pointercancel"])
    el.addEventListener(end, () => el.classList.remove("is-dragging"));
  el.addEventListener("keydown", (event) => {
    const by = keySteps[event.key];
    if (by === undefined) return;
    event.preventDefault();
    set(Number(el.ariaValueNow) + by * (event.shiftKey ? 5 : 1));
  });
  set(value, false);
  return { set };
}
