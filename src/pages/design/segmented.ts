import { h } from "./elements.ts";
import { afterResize, settle } from "./motion.ts";

export interface SegmentedOptions<Value extends string> {
  options: readonly { value: Value; label: string; count?: number | string }[];
  value?: Value;
  onChange?: (value: Value) => void;
}

export interface Segmented<Value extends string> {
  el: HTMLElement;
  readonly value: Value | undefined;
  set(value: Value, silent?: boolean): void;
  place(instant?: boolean): void;
  setCount(value: Value, count: number | string): void;
}

/** Turns an element into a row of choices with a sliding thumb. It is one tab stop; the arrows move within it. */
export function segmented<Value extends string>(
  el: HTMLElement,
  { options, value, onChange }: SegmentedOptions<Value>,
): Segmented<Value> {
  const thumb = h("span", { class: "t-seg__thumb" });
  const buttons = options.map(({ value: own, label, count }) =>
    h(
      "button",
      { type: "button", role: "radio", "data-value": own, click: () => own !== value && set(own) },
      label,
      count !== undefined && h("span", { class: "t-seg__count" }, String(count)),
    ),
  );
  const indexOf = (wanted: Value | undefined) => options.findIndex((option) => option.value === wanted);

  function set(next: Value, silent = false): void {
    value = next;
    mark();
    place();
    if (!silent) onChange?.(next);
  }

  function mark(): void {
    const checked = indexOf(value);
    buttons.forEach((button, index) => {
      button.ariaChecked = String(index === checked);
      // With nothing chosen, the first button is the tab stop.
      button.tabIndex = index === Math.max(checked, 0) ? 0 : -1;
    });
  }

  function place(instant = false): void {
    const button = buttons[indexOf(value)];
    if (!button) thumb.style.opacity = "0";
    if (!button?.checkVisibility()) return;
    if (instant) thumb.style.transition = "none";
    thumb.style.opacity = "1";
    thumb.style.width = `${button.offsetWidth}px`;
    thumb.style.transform = `translateX(${button.offsetLeft}px)`;
    if (instant) settle(thumb);
    thumb.style.transition = "";
  }

  function setCount(of: Value, count: number | string): void {
    buttons[indexOf(of)]?.querySelector(".t-seg__count")?.replaceChildren(String(count));
    place();
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "ArrowRight" && event.key !== "ArrowLeft") return;
    event.preventDefault();
    const at = indexOf(value);
    const next = event.key === "ArrowRight" ? (at + 1) % options.length : Math.max(at, 0) - 1;
    const option = options.at(next);
    if (option) set(option.value);
    buttons.at(next)?.focus();
  }

  el.classList.add("t-seg");
  el.role = "radiogroup";
  el.replaceChildren(thumb, ...buttons);
  // Not on `el`, which stays when `segmented` is called on it again. The buttons are replaced, and their
  // listeners with them.
  for (const button of buttons) button.addEventListener("keydown", onKey);
  mark();
  requestAnimationFrame(() => place(true));
  afterResize(el, () => place(true));
  return {
    el,
    get value() {
      return value;
    },
    set,
    place,
    setCount,
  };
}
