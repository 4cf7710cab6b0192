/** The theme, and how see-through the window is. The main process holds the theme, and the page's root shows it. */
import "./look.css";
import { type AgentTheme, getTheme, THEMES } from "../../../../common/rules/looks/agent-appearance.ts";
import { h } from "../../../design/elements.ts";
import { slider } from "../../../design/slider.ts";
import { onMac } from "../../../shared/platform-words.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { group, row, rowValue, sayNotSaved } from "../../../shared/settings-rows.ts";
import { glassLevel, setGlassLevel } from "../../../shared/window-glass.ts";

const ARROWS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

export const look: CreateCard = () => {
  const root = document.documentElement;
  const picks = THEMES.map(themePick);
  const glass = onMac() ? glassRow() : null;

  function paint(): void {
    const inForce = THEMES.indexOf(getTheme(root.dataset.agentTheme));
    for (const [index, pick] of picks.entries()) {
      pick.ariaChecked = String(index === inForce);
      pick.tabIndex = index === inForce ? 0 : -1;
    }
    glass?.paint();
  }

  function keydown(event: KeyboardEvent): void {
    const step = ARROWS[event.key];
    if (!step) return;
    event.preventDefault();
    const next = picks.at((picks.indexOf(event.target as HTMLButtonElement) + step) % picks.length)!;
    next.click();
    next.focus();
  }

  new MutationObserver(paint).observe(root, { attributeFilter: ["data-agent-theme"] });
  paint();
  const theme = row(
    {
      title: "Theme",
      description: "The look of the whole app.",
      words: "dark light colour color look style default ubuntu terminal",
    },
    h("div", { class: "theme-picks", role: "radiogroup", "aria-label": "Theme", keydown }, ...picks),
  );
  theme.classList.add("theme-row");
  return { element: group("Look", theme, glass?.element) };
};

function themePick({ id, name }: AgentTheme): HTMLButtonElement {
  const lines = () => [h("i"), h("i"), h("i")];
  const click = () => window.zpDash.setAgentTheme(id, { manual: true }).catch(() => sayNotSaved("Theme"));
  return h(
    "button",
    { type: "button", class: "theme-pick", role: "radio", click },
    h(
      "span",
      { class: "theme-picture", "data-theme-sample": id, "aria-hidden": "true" },
      h("span", { class: "theme-picture-rail" }),
      h("span", { class: "theme-picture-side" }, ...lines()),
      h("span", { class: "theme-picture-main" }, ...lines(), h("b")),
    ),
    name,
  );
}

function glassRow(): { element: HTMLElement; paint(): void } {
  const title = "Window transparency";
  const track = h("div", { "aria-label": title });
  const value = rowValue("");
  value.classList.add("glass-value");
  const knob = slider(track, {
    onInput(level) {
      if (!setGlassLevel(level)) sayNotSaved(title);
      paint();
    },
  });

  function paint(): void {
    const level = Math.round(glassLevel());
    knob.set(level, false);
    track.ariaValueText = `${level}% see-through`;
    value.textContent = `${level}%`;
  }

  const description = "How much of your desktop shows through. Each theme keeps its own.";
  return {
    element: row({ title, description, words: "glass see through opacity blur" }, track, value),
    paint,
  };
}
