/*
 * Shows the type ramp, the colours and the motion curves, drawn from the page's own CSS tokens so
 * that the samples follow the theme. Constant tables feed the markup, and data attributes carry
 * the token names and timings from that markup to the wiring. Colour cells start empty and are
 * filled by measuring; curves are plotted while the markup is built and move only when Play is
 * pressed. Markup must therefore be in the document before the wiring runs.
 */
import { icon } from "../../icons.ts";
import { motionScale, reducedMotion } from "../../motion.ts";
import { contrastOf, hexOf, SURFACES, TEXT_COLOURS } from "../contrast.ts";
import { button, each, find, findAll, onClick, type Section, sample } from "../section.ts";

/** Name, size token, weight token, and what else there is to say. */
const RAMP = [
  ["Display", "display", "medium", "24 / 32, medium"],
  ["Page title", "large", "medium", "20 / 28, medium"],
  ["Dialog title", "title1", "medium", "20 / 28, medium"],
  ["Alert title", "title", "semibold", "16 / 24, semibold"],
  ["Group heading", "head", "medium", "14 / 20, medium"],
  ["Reading", "read", "regular", "14 / 22, regular"],
  ["Large button", "btn-lg", "semibold", "14 / 20, semibold"],
  ["UI text", "body", "regular", "12 / 16, regular"],
  ["Button", "body", "semibold", "12 / 16, semibold"],
  ["Subtext", "sub", "regular", "12 / 16, regular"],
  ["Light", "body", "light", "12 / 16, light"],
  ["Label", "min", "regular", "10 / 12, mono, uppercase"],
  ["Code", "code", "regular", "12 / 18, mono"],
] as const;

export const type: Section = {
  id: "type",
  label: "Type",
  icon: "file",
  about: "Each size has one line height, and nothing is ever bold.",
  // The spec text does more than inform: the word "mono" in it selects the code font. The Code
  // row, for example, becomes var(--fw-regular) var(--fs-code) / var(--lh-code) var(--font-code).
  // The size token names both the font size and the line height, so a new size needs both
  // variables.
  samples: () => [
    sample(
      `<div class="ruled">${each(RAMP, ([name, size, weight, spec]) => {
        const face = spec.includes("mono") ? "code" : "ui";
        const font = `var(--fw-${weight}) var(--fs-${size}) / var(--lh-${size}) var(--font-${face})`;
        return `<div class="ramp">
          <span class="${size === "min" ? "t-group-label" : ""}" style="font: ${font}">${name}</span>
          <code class="muted">--fs-${size}</code><span class="muted">${spec}</span>
        </div>`;
      })}</div>`,
      "font: var(--fw-medium) var(--fs-head) / var(--lh-head) var(--font-ui);",
    ),
  ],
};

const SWATCHES = [...SURFACES, "--c-selected", "--accent", "--accent-text", "--danger", "--amber", "--ai"];

/**
 * The cell is left empty, with its two tokens in data attributes for wire to read back. The span
 * lets the accent row use one cell across all the surface columns.
 */
const contrastCell = (fg: string, bg: string, span = 1) =>
  `<td colspan="${span}" data-fg="${fg}" data-bg="${bg}" style="color: var(${fg}); background: var(${bg})"></td>`;

export const color: Section = {
  id: "color",
  label: "Color",
  icon: "palette",
  about: "Whatever a user must read keeps 4.5:1 on every surface. These figures are measured live.",
  samples: () => [
    sample(
      `<div class="t-table-wrap"><table class="t-table contrast">
        <thead><tr><th>Text</th>${each(SURFACES, (bg) => `<th><code>${bg}</code></th>`)}</tr></thead>
        <tbody>
          ${each(TEXT_COLOURS, (fg) => `<tr><td><code>${fg}</code></td>${each(SURFACES, (bg) => contrastCell(fg, bg))}</tr>`)}
          <tr><td><code>--on-accent</code></td>${contrastCell("--on-accent", "--accent", SURFACES.length)}</tr>
        </tbody>
      </table></div>
      <div class="swatches">${each(
        SWATCHES,
        (token) =>
          `<div><i style="background: var(${token})"></i><code>${token}</code><code class="muted" data-token="${token}"></code></div>`,
      )}</div>`,
      "color: var(--t-2); background: var(--c-raised);",
    ),
  ],
  // The measuring sits in the returned function, so calling wire alone fills in nothing. Each call
  // reads the tokens again and overwrites the old text, which makes it fit to repeat after a theme
  // change.
  wire: (root) => () => {
    for (const cell of findAll(root, "[data-fg]"))
      cell.textContent = `${contrastOf(cell.dataset.fg!, cell.dataset.bg!).toFixed(1)}:1`;
    for (const value of findAll(root, "[data-token]")) value.textContent = hexOf(value.dataset.token!);
  },
};

/**
 * The easing is stored without its leading dashes because it is also shown as text; the markup
 * adds them to form the token name. The ms value is a plain number, since play multiplies it.
 */
const CURVES = [
  { name: "Fast", ms: 150, easing: "ease-out", uses: "colour, hover, menus, tooltips, popovers" },
  { name: "Base", ms: 200, easing: "ease-out", uses: "dialogs, folds, progress" },
  { name: "Slow", ms: 300, easing: "ease-in-out", uses: "sheets closing, panels" },
  { name: "Exit", ms: 500, easing: "ease-in-out", uses: "sheets opening" },
  { name: "Leaving", ms: 150, easing: "ease-in", uses: "menus closing; a dialog takes 200 ms" },
];

export const motion: Section = {
  id: "motion",
  label: "Motion",
  icon: "clock",
  about:
    "Short, and without a bounce. The switch on the left slows everything five times, or takes the movement away.",
  samples: () => [
    sample(
      `<div class="ruled">${each(
        CURVES,
        ({ name, ms, easing, uses }) => `<div class="curve" data-ms="${ms}" data-easing="--${easing}">
          <div><strong>${name}</strong> <span class="muted">${ms} ms, ${easing}</span><div class="muted">${uses}</div></div>
          <svg viewBox="0 0 120 56" aria-hidden="true"><polyline points="${curvePoints(`--${easing}`)}"/></svg>
          <div class="curve__track"><i></i></div>
          ${button(`${icon("play")}Play`, "t-btn--sm")}
        </div>`,
      )}</div>`,
      "transition: opacity var(--d-fast) var(--ease-out), transform var(--d-spring) var(--spring);",
    ),
  ],
  wire(root) {
    for (const curve of findAll(root, ".curve")) onClick(curve, ".t-btn", () => play(curve));
  },
};

/**
 * Each press sends the marker to the other end of its track. The inline transform is the only
 * record of where it is: empty means the start, anything else means the far end.
 */
function play(curve: HTMLElement): void {
  const track = find(curve, ".curve__track");
  const { style } = find(track, "i");
  // Reduced motion gives 0 ms, so the marker still changes place but without travelling. Otherwise
  // the scale stretches the time: 150 ms at a scale of 5 runs for 750 ms.
  const ms = reducedMotion() ? 0 : Number(curve.dataset.ms) * motionScale();
  // The transition is set before the transform, so the change on the next line uses the current
  // duration and curve and not those of an earlier press.
  style.transition = `transform ${ms}ms var(${curve.dataset.easing})`;
  // The width is read at the time of the press, so a resized track is respected. A track 200
  // pixels wide moves the marker by 172.
  style.transform = style.transform ? "" : `translateX(${track.clientWidth - 28}px)`;
}

/** Asks the browser itself for the easing at 61 moments, so every kind of easing is drawn as it plays. */
function curvePoints(token: string): string {
  const written = getComputedStyle(document.documentElement).getPropertyValue(token);
  // KeyframeEffect throws on an easing it cannot parse, and this runs while the markup is built,
  // so one bad token would stop the whole section. Linear stands in for a token that is missing or
  // not supported.
  const easing = CSS.supports("animation-timing-function", written) ? written : "linear";
  // With no target the effect changes nothing on the page and serves only as a calculator. The
  // fill matters at moment 60: without it the effect has ended there and progress is null, which
  // would drop the last point to the bottom.
  const effect = new KeyframeEffect(null, null, { duration: 60, easing, fill: "both" });
  const animation = new Animation(effect);
  return Array.from({ length: 61 }, (_, moment) => {
    animation.currentTime = moment;
    // SVG counts y downwards, so progress is turned over: 0 lands at 56 and 1 at 0. For a linear
    // curve, moment 30 gives "60,28.0". The last x is 120, which together with 56 matches the
    // viewBox in the sample.
    return `${moment * 2},${(56 * (1 - (effect.getComputedTiming().progress ?? 0))).toFixed(1)}`;
  }).join(" ");
}
