import { glide } from "../../glide.ts";
import { type IconName, icon, inline } from "../../icons.ts";
import { spinner } from "../../markup.ts";
import { segmented } from "../../segmented.ts";
import { slider } from "../../slider.ts";
import { wireChoiceButton, wireSlowButton } from "../demos.ts";
import {
  button,
  caption,
  columns,
  each,
  find,
  findAll,
  onClick,
  row,
  type Section,
  sample,
} from "../section.ts";

const VARIANTS = ["Primary", "Outline", "Secondary", "Plain", "Destructive", "Link"];
const STATES = ["rest", "hover", "pressed", "disabled", "loading"];

function stateButton(variant: string, state: string): string {
  const look = variant === "Outline" ? "" : `t-btn--${variant.toLowerCase()}`;
  return `<button type="button" class="t-btn ${look} is-${state}" ${state === "rest" ? "" : 'tabindex="-1"'}>
    <span class="t-btn__label">${variant}</span>${spinner("", "t-btn__spin")}</button>`;
}

const iconButton = (name: IconName, tip: string, classes = "") =>
  `<button type="button" class="t-icon-btn ${classes}" data-tip="${tip}" aria-label="${tip}">${icon(name)}</button>`;

export const buttons: Section = {
  id: "buttons",
  label: "Buttons",
  icon: "bolt",
  about: "One filled button to a view: the accent means “act here”. A loading button keeps its width.",
  samples: () => [
    sample(
      `<div class="matrix">${each(STATES, caption)}${each(VARIANTS, (variant) => each(STATES, (state) => stateButton(variant, state)))}</div>`,
      '<button class="t-btn t-btn--primary"><span class="t-btn__label">Save</span></button>',
    ),
    sample(
      row(
        button("Small", "t-btn--sm"),
        button(`${icon("plus")}New project`),
        button("Large", "t-btn--lg"),
        button("Get started", "t-btn--xl t-btn--primary"),
        '<span class="t-spacer"></span>',
        iconButton("more", "More", "t-icon-btn--sm"),
        iconButton("compose", "New chat"),
        iconButton("sidebar", "Hide the sidebar", "is-on"),
        iconButton("retry", "Reload", "t-icon-btn--outline"),
        iconButton("settings", "Settings", "t-icon-btn--lg t-icon-btn--outline"),
      ),
      '<button class="t-icon-btn" data-tip="New chat" aria-label="New chat">…</button>',
    ),
    sample(
      row(
        button("Save changes", "t-btn--primary", "demo-save"),
        button("Deploy", "", "demo-deploy"),
        '<span class="result"></span>',
      ),
      'await busy(button, save);\ninlineResult(slot, "Saved");',
    ),
  ],
  wire(root) {
    wireSlowButton(root, "#demo-save", { ms: 800, result: "Saved" });
    wireSlowButton(root, "#demo-deploy", { ms: 1400, result: "Deployed" });
  },
};

const field = (id: string, label: string, attributes: string) =>
  `<label class="t-label" for="${id}">${label}</label><input class="t-field" id="${id}" ${attributes}>`;

export const fields: Section = {
  id: "fields",
  label: "Fields",
  icon: "pencil",
  about: "The label stands above, and what is wrong is said right below.",
  samples: () => [
    sample(
      columns(
        field("demo-name", "Project name", 'placeholder="my-project"'),
        `<label class="t-label" for="demo-search">Search</label>
        <div class="t-field-wrap">${icon("search")}<input class="t-field" id="demo-search" placeholder="Search chats">
          <button type="button" class="t-field-clear" aria-label="Clear">${icon("x", 12)}</button></div>`,
        `${field("demo-branch", "Branch", 'value="fix login" aria-invalid="true" aria-describedby="demo-branch-fault"')}
        <p class="t-field-msg" id="demo-branch-fault">A branch name has no spaces.</p>`,
        field("demo-folder", "Folder", 'value="~/code/harbour" disabled'),
      ),
      '<input class="t-field" aria-invalid="true"><p class="t-field-msg">…</p>',
    ),
  ],
  wire(root) {
    const search = find<HTMLInputElement>(root, "#demo-search");
    const mark = () => find(root, ".t-field-wrap").classList.toggle("has-value", search.value !== "");
    search.addEventListener("input", mark);
    onClick(root, ".t-field-clear", () => {
      search.value = "";
      mark();
      search.focus();
    });
  },
};

function choice(role: "switch" | "checkbox" | "radio", label: string, state = ""): string {
  const box = {
    switch: '<span class="t-switch"></span>',
    checkbox: `<span class="t-check">${inline("check")}</span>`,
    radio: '<span class="t-radio"></span>',
  }[role];
  const disabled = state === "disabled" ? "disabled" : "";
  return `<button type="button" class="t-choice" role="${role}" aria-checked="${state === "on"}" ${disabled}>${box}${label}</button>`;
}

export const controls: Section = {
  id: "controls",
  label: "Controls",
  icon: "sliders",
  about: "The state lives in ARIA attributes, so what is drawn and what is heard never differ.",
  samples: () => [
    sample(
      `<div class="columns">
        <div class="stack">${choice("switch", "Notifications", "on")}${choice("switch", "Sounds")}${choice("switch", "Meetings", "disabled")}</div>
        <div class="stack">${choice("checkbox", "Run the tests", "on")}${choice("checkbox", "Open a preview")}${choice("checkbox", "Push", "disabled")}</div>
        <div class="stack" role="radiogroup" aria-label="Approvals">${choice("radio", "Ask first", "on")}${choice("radio", "Edit freely")}${choice("radio", "Full access")}</div>
      </div>`,
      '<button class="t-choice" role="switch" aria-checked="true"><span class="t-switch"></span>Sounds</button>',
    ),
    sample(
      row(
        '<div id="demo-segments" aria-label="Show"></div>',
        '<button type="button" class="t-popup" id="demo-choice"></button>',
        `<span>${each(["⌘", "⇧", "K"], (key) => `<kbd class="t-keycap">${key}</kbd> `)}</span>`,
        '<kbd class="t-keycap is-recording">Press keys</kbd>',
        '<div class="t-spacer" id="demo-slider" aria-label="See-through level"></div>',
      ),
      "segmented(element, { options, value, onChange });\nslider(element, { value: 60, onInput });",
    ),
  ],
  wire(root) {
    segmented(find(root, "#demo-segments"), {
      options: [
        { value: "all", label: "All" },
        { value: "running", label: "Running", count: 3 },
        { value: "done", label: "Done", count: 12 },
      ],
      value: "all",
    });
    wireChoiceButton(find(root, "#demo-choice"), ["Medium effort", "High effort", "Highest effort"]);
    slider(find(root, "#demo-slider"), { value: 60 });
  },
};

const WORKTREES = [
  ["main", "2m"],
  ["checkout-flow-with-saved-cards-and-wallets-web", spinner("sm")],
  ["checkout-flow-with-saved-cards-and-wallets-ios", '<span class="t-dot t-dot--amber"></span>'],
  ["move-the-search-index-to-its-own-process-2", "3h"],
  ["release-notes", "1d"],
] as const;

export const lists: Section = {
  id: "lists",
  label: "Lists and tabs",
  icon: "sidebar",
  about:
    "One pill glides to the selection. Long names are cut in the middle, since they differ at their ends.",
  samples: () => [
    sample(
      `<div class="t-list sidebar" role="listbox" aria-label="Worktrees">${each(
        WORKTREES,
        ([name, meta]) => `<div class="t-row" role="option" tabindex="-1">
          <span class="t-row__icon">${icon("branch")}</span>
          <span class="t-row__name" data-full="${name}">${name}</span>
          <span class="t-row__meta">${meta}</span>
        </div>`,
      )}</div>`,
      "glide(list).select(row);\nfitAll(list);",
    ),
    sample(
      row(
        `<div class="t-tabs" role="tablist"><span class="t-tabs__glider"></span>${each(
          ["Crash on save", "Plan the release", "A title that is far too long for any tab to show"],
          (title, index) => `<div class="t-tab" role="tab" tabindex="0" aria-selected="${index === 0}">
          <span class="t-tab__title">${title}</span>
          <button type="button" class="t-tab__close" tabindex="-1" aria-label="Close">${icon("x", 12)}</button>
        </div>`,
        )}</div>`,
      ),
      '<div class="t-tabs"><span class="t-tabs__glider"></span><div class="t-tab" aria-selected="true">…</div></div>',
    ),
  ],
  wire(root) {
    const list = glide(find(root, ".t-list"));
    list.select(find(root, ".t-row"));
    onClick(root, ".t-row", (picked) => list.select(picked, true));
    const placeTabGlider = wireTabs(find(root, ".t-tabs"));
    return () => {
      list.place(true);
      placeTabGlider();
    };
  },
};

/** Returns the function that puts the glider under the selected tab. */
function wireTabs(strip: HTMLElement): () => void {
  const tabs = findAll(strip, ".t-tab");

  function place(): void {
    const { offsetLeft, offsetWidth } = find(strip, '[aria-selected="true"]');
    find(strip, ".t-tabs__glider").style.cssText = `--x: ${offsetLeft}px; --w: ${offsetWidth}px; --o: 1`;
  }

  onClick(strip, ".t-tab", (picked, { target }) => {
    if (target instanceof Element && target.closest(".t-tab__close")) return;
    for (const tab of tabs) tab.ariaSelected = String(tab === picked);
    place();
  });
  for (const tab of tabs) tab.addEventListener("keydown", ({ key }) => key === "Enter" && tab.click());
  return place;
}
