import { h } from "../design/elements.ts";
import { reducedMotion } from "../design/motion.ts";
import { forThisComputer } from "./rewording.ts";

const SLIDE_MS = 4500;

export interface Slide {
  /** The label of the slide's dot. */
  name: string;
  title: string;
  body: string;
  picture: HTMLElement;
}

/** Turns by itself for as long as the page lives. Under reduced motion it waits until someone picks a slide. */
export function buildCarousel(label: string, slides: readonly Slide[]): HTMLElement {
  const figures = slides.map(({ picture, title, body }) =>
    h(
      "figure",
      { class: "carousel__slide" },
      h("div", { class: "carousel__picture", "aria-hidden": "true" }, picture),
      h("figcaption", {}, h("h2", {}, forThisComputer(title)), h("p", {}, forThisComputer(body))),
    ),
  );
  const dots = slides.map(({ name }, index) =>
    h("button", { type: "button", class: "carousel__dot", "aria-label": name, click: () => pick(index) }),
  );
  let current = 0;
  let timer: number | undefined;

  function goTo(index: number): void {
    current = index % slides.length;
    for (const [at, figure] of figures.entries()) figure.classList.toggle("is-current", at === current);
    for (const [at, dot] of dots.entries()) dot.ariaPressed = String(at === current);
  }

  function play(): void {
    clearInterval(timer);
    timer = setInterval(() => goTo(current + 1), SLIDE_MS);
  }

  function pick(index: number): void {
    goTo(index);
    play();
  }

  goTo(0);
  if (!reducedMotion()) play();
  return h(
    "aside",
    { class: "carousel", "aria-label": label },
    h("div", { class: "carousel__stage" }, ...figures),
    h("div", { class: "carousel__dots", role: "group", "aria-label": "Features" }, ...dots),
  );
}
