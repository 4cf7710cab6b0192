/** Every piece of the design system, live, beside its neighbours. For developers only: `npm run library`. */
import { THEMES } from "../../../common/rules/looks/agent-appearance.ts";
import { h } from "../elements.ts";
import { fitAll } from "../fit-middle.ts";
import { iconElement } from "../icons.ts";
import { parseMarkup } from "../markup-text.ts";
import { afterResize } from "../motion.ts";
import { segmented } from "../segmented.ts";
import { createCheckHook } from "./check-hook.ts";
import { toggleSample, wireChoiceButton } from "./demos.ts";
import { createNavigation } from "./navigation.ts";
import type { Section } from "./section.ts";
import { composer, empty, questions, reading } from "./sections/content.ts";
import { buttons, controls, fields, lists } from "./sections/controls.ts";
import { agentIcons, icons } from "./sections/drawings.ts";
import { color, motion, type } from "./sections/foundations.ts";
import { badges, layers, notices } from "./sections/layers.ts";
import { drawings, terminals } from "./sections/pictures.ts";
import { progress, settings } from "./sections/progress.ts";

const SECTIONS = [
  type,
  color,
  buttons,
  fields,
  controls,
  lists,
  layers,
  badges,
  notices,
  progress,
  settings,
  reading,
  drawings,
  terminals,
  questions,
  composer,
  empty,
  agentIcons,
  icons,
  motion,
];

export function openLibrary(host: HTMLElement) {
  const drawn = SECTIONS.map((section) => ({ section, root: drawSection(section) }));
  const main = h(
    "main",
    { class: "library__main", click: toggleSample },
    header(),
    ...drawn.map(({ root }) => root),
  );
  const navigation = createNavigation(SECTIONS, main);
  const side = h("nav", { class: "library__side" }, brand(), navigation.list, switches(relayout));
  const page = host.appendChild(h("div", { class: "library" }, side, main));
  const refreshes = drawn.map(({ section, root }) => section.wire?.(root));

  function relayout(): void {
    fitAll(page);
    navigation.place(true);
    for (const refresh of refreshes) refresh?.();
  }

  afterResize(host, relayout);
  requestAnimationFrame(() => requestAnimationFrame(relayout));
  document.fonts.addEventListener("loadingdone", relayout);
  return createCheckHook(page, navigation.jumpTo);
}

function drawSection({ id, label, about, samples }: Section): HTMLElement {
  return h(
    "section",
    { id, "aria-label": label },
    h("h2", { class: "t-section-title" }, label),
    h("p", { class: "t-page-sub" }, about),
    parseMarkup(samples().join("")),
  );
}

function header(): HTMLElement {
  return h(
    "header",
    {},
    h("h1", { class: "t-page-title" }, "Design library"),
    h(
      "p",
      { class: "t-page-sub" },
      "Everything the pages are made of, live, with the markup or call to copy under it.",
    ),
  );
}

function brand(): HTMLElement {
  return h(
    "div",
    { class: "library__brand" },
    h("span", { class: "library__logo" }, iconElement("layers")),
    h("div", {}, h("strong", {}, "Tamsel Design"), h("div", { class: "muted" }, "Component library")),
  );
}

function switches(themeChanged: () => void): HTMLElement {
  const { dataset } = document.documentElement;
  const theme = h("button", { type: "button", class: "t-popup", id: "library-theme" });
  wireChoiceButton(
    theme,
    THEMES.map(({ name }) => name),
    (index) => {
      dataset.agentTheme = THEMES[index]?.id;
      themeChanged();
    },
  );
  const { el: speed } = segmented(h("div", { class: "t-seg--sm t-seg--block", "aria-label": "Motion" }), {
    options: [
      { value: "normal", label: "Normal" },
      { value: "slow", label: "Slow" },
      { value: "reduced", label: "Reduced" },
    ],
    value: "normal",
    onChange(value) {
      if (value === "normal") delete dataset.motion;
      else dataset.motion = value;
    },
  });
  const label = (text: string) => h("div", { class: "t-group-label" }, text);
  return h("div", { class: "library__switches" }, label("Theme"), theme, label("Motion"), speed);
}
