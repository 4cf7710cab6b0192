/** What Home's blocks are made of. */
import { h, setText } from "../../design/elements.ts";
import { reducedMotion } from "../../design/motion.ts";

const COUNT_UP_MS = 800;

export type HomeRange = "7d" | "30d" | "all";

/** A card with one large figure and a line under it. It shows a placeholder until the figure is first written. */
export function figureCard(label: string, tip?: string) {
  const figure = h("span", { class: "home-figure t-skeleton", "data-tip": tip });
  const line = h("p", { class: "home-line" });
  const unit = h("span", { class: "home-unit" });
  const element = h(
    "div",
    { class: "t-card home-card" },
    h("p", { class: "home-label" }, label),
    h("p", {}, figure, unit),
    line,
  );
  let frame = 0;

  /** Sets the figure, and ends a count-up that would finish on an older one. */
  function setVal(text: string): void {
    cancelAnimationFrame(frame);
    figure.classList.remove("t-skeleton");
    setText(figure, text);
  }

  function animateVal(value: number, format: (value: number) => string): void {
    const start = performance.now();
    const step = () => {
      const done =
        reducedMotion() || value === 0 ? 1 : Math.min((performance.now() - start) / COUNT_UP_MS, 1);
      setVal(format(value * (1 - (1 - done) ** 3)));
      if (done < 1 && !element.closest("[hidden]")) frame = requestAnimationFrame(step);
      else setVal(format(value));
    };
    step();
  }

  return { element, line, unit, setVal, animateVal };
}

/** A titled block with a short figure at its title's end, and words of its own for when it has nothing to show. */
export function block(title: string, emptyText: string) {
  const heading = h("h3", {}, title);
  const meta = h("span", { class: "home-meta" });
  const body = h("div", { class: "home-block-body" });
  return {
    element: h("section", { class: "t-card home-block" }, h("header", {}, heading, meta), body),
    heading,
    fill(metaText: string, content: HTMLElement | false): void {
      setText(meta, metaText);
      body.replaceChildren(content || h("p", { class: "home-empty" }, emptyText));
    },
  };
}

export function oBar(fraction: number): HTMLElement {
  const filled = Math.min(Math.max(fraction || 0, 0), 1);
  return h(
    "span",
    { class: "t-bar t-bar--sm" },
    h("span", { class: "t-bar__fill", style: `--p: ${filled}` }),
  );
}

/** One line. Where it doesn't fit, it is cut, and its tooltip has the whole text. */
export function cutText(text: string, className = ""): HTMLElement {
  return h("span", { class: `home-cut ${className}`, "data-tip": text || undefined }, text);
}
