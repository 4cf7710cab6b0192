import { h } from "../design/elements.ts";

/** Signing in is the first step, and has none of these. */
export function stepDots(at: number, count: number): HTMLElement {
  const dots = Array.from({ length: count }, (_, index) =>
    h("span", { class: index + 1 === at && "is-current" }),
  );
  return h("div", { class: "setup-steps", role: "img", "aria-label": `Step ${at} of ${count}` }, ...dots);
}
