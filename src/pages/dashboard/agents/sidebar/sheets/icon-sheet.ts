/** Choosing a project's icon: an emoji, letters or a picture. Nothing is stored until Save. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { segmented } from "../../../../design/segmented.ts";
import { flashNote } from "../../model/notes.ts";
import {
  cleanLetters,
  type ProjectIcon,
  setSpaceIcon,
  spaceIcon,
  spaceInitial,
  validIcon,
} from "../../model/projects/project-icons.ts";
import { drawSpaceTile, spaceTile } from "../projects/project-tile.ts";
import { createImageTab } from "./icon-image-tab.ts";
import { errorLine, noteLine, smallButton } from "./sheet-parts.ts";

const SUGGESTED = "🚀 🧠 🎙️ 🛠️ 📦 🧪 🌐 🔒 📊 💬 🤖 ⚡ 🎨 📱 🗂️ 🧾 🛰️ 🔥 🌱 🐍 🦀 ☕ 📝 ⭐".split(" ");

/** Null is the plain tile, and undefined that nothing usable is chosen. */
type Choice = ProjectIcon | null | undefined;

interface Tab {
  element: HTMLElement;
  /** What has the focus when the sheet opens on this tab. */
  control: HTMLElement;
  icon(): Choice;
}

/** `onClose` runs after Save and after Cancel, once the sheet has gone. */
export function openSpaceIconSheet(space: ProjectSpace, onClose: () => void): void {
  const saved = spaceIcon(space.id);
  let pending: Choice = saved;
  const chooseFromTab = () => choose(tabs[kinds.value!].icon());
  const tabs = {
    emoji: createEmojiTab(saved, chooseFromTab),
    letter: createLetterTab(saved, spaceInitial(space.name), chooseFromTab),
    image: createImageTab(saved, chooseFromTab),
  } satisfies Record<ProjectIcon["kind"], Tab>;
  const kinds = segmented<ProjectIcon["kind"]>(
    h("div", { id: "agentIconMode", class: "t-seg--block", "aria-label": "Icon kind" }),
    {
      options: [
        { value: "emoji", label: "Emoji" },
        { value: "letter", label: "Letter" },
        { value: "image", label: "Image" },
      ],
      value: saved?.kind ?? "emoji",
      onChange: showTab,
    },
  );
  const preview = spaceTile("is-large");
  const reset = smallButton("Reset to letter", resetToLetter, "agentIconReset");
  const error = errorLine("agentIconSaveError");

  const opened = dialog.open({
    title: "Project icon",
    text: "Shown beside the project in the sidebar.",
    body: h(
      "div",
      { class: "agent-sheet-form" },
      kinds.el,
      h("div", { id: "agentIconPreview" }, preview, h("b", {}, space.name), reset),
      ...Object.values(tabs).map(({ element }) => element),
      error,
    ),
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true, act: leave },
      { label: "Save", primary: true, default: true, act: save },
    ],
    firstFocus: () => tabs[kinds.value!].control,
  });
  const saveButton = opened.buttons[1]!;
  takeDroppedFiles(opened.el, (file) => {
    kinds.set("image");
    void tabs.image.useFile(file);
  });
  showTab();

  function showTab(): void {
    for (const [kind, { element }] of Object.entries(tabs)) element.hidden = kind !== kinds.value;
    chooseFromTab();
  }

  function choose(choice: Choice): void {
    pending = choice;
    const shown = choice === undefined ? saved : choice;
    saveButton.disabled = shown?.kind === saved?.kind && shown?.value === saved?.value;
    error.textContent = "";
    drawSpaceTile(preview, space.name, shown);
    reset.hidden = !shown;
  }

  function resetToLetter(): void {
    tabs.emoji.clear();
    tabs.letter.clear();
    choose(null);
    (saveButton.disabled
      ? kinds.el.querySelector<HTMLElement>('[aria-checked="true"]')!
      : saveButton
    ).focus();
  }

  function save(): boolean {
    if (!setSpaceIcon(space.id, pending ?? null)) {
      error.textContent = "Could not save the icon. Try a smaller picture.";
      return false;
    }
    flashNote(pending ? `Icon set for ${space.name}.` : `${space.name} shows its first letter again.`);
    return leave();
  }

  function leave(): true {
    opened.close();
    onClose();
    return true;
  }
}

function createEmojiTab(saved: ProjectIcon | null, onChange: () => void) {
  let chosen = saved?.kind === "emoji" ? saved.value : "";
  const field = h("input", {
    id: "agentIconEmojiField",
    class: "t-field",
    value: SUGGESTED.includes(chosen) ? "" : chosen,
    placeholder: "Type or paste any emoji",
    "aria-label": "Emoji",
    autocomplete: "off",
    input: () => choose(field.value.trim()),
  });
  const buttons = SUGGESTED.map((emoji) =>
    h("button", { type: "button", role: "radio", click: () => pick(emoji), keydown: moveInGrid }, emoji),
  );

  function pick(emoji: string): void {
    field.value = "";
    choose(emoji);
  }

  function choose(emoji: string): void {
    chosen = emoji;
    mark();
    onChange();
  }

  /** The grid is one stop of Tab, and the arrows move within it. */
  function mark(): void {
    const checked = SUGGESTED.indexOf(chosen);
    for (const [index, button] of buttons.entries()) {
      button.ariaChecked = String(index === checked);
      button.tabIndex = index === Math.max(checked, 0) ? 0 : -1;
    }
  }

  function moveInGrid(event: KeyboardEvent): void {
    const perRow = buttons.filter(({ offsetTop }) => offsetTop === buttons[0]!.offsetTop).length;
    const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -perRow, ArrowDown: perRow }[event.key];
    if (!step) return;
    event.preventDefault();
    const next = buttons[buttons.indexOf(event.target as HTMLButtonElement) + step];
    next?.click();
    next?.focus();
  }

  mark();
  const grid = h(
    "div",
    { id: "agentIconGrid", role: "radiogroup", "aria-label": "Suggested emoji" },
    ...buttons,
  );
  return {
    element: h("div", { id: "agentIconEmoji", class: "agent-sheet-form" }, field, grid),
    control: field,
    icon: () => validIcon({ kind: "emoji", value: chosen }) ?? undefined,
    clear: () => pick(""),
  };
}

function createLetterTab(saved: ProjectIcon | null, initial: string, onChange: () => void) {
  const field = h("input", {
    id: "agentIconLetterField",
    class: "t-field",
    value: saved?.kind === "letter" ? saved.value : initial,
    maxlength: 2,
    autocomplete: "off",
    input({ isComposing }: InputEvent) {
      if (!isComposing && field.value !== cleanLetters(field.value)) field.value = cleanLetters(field.value);
      onChange();
    },
  });
  const label = h("label", { class: "t-label", for: field.id }, "Letters");
  return {
    element: h("div", { id: "agentIconLetter" }, label, field, noteLine("One or two letters or digits.")),
    control: field,
    // The first letter is not stored, so that the tile follows a later name.
    icon: () =>
      field.value === initial ? null : (validIcon({ kind: "letter", value: field.value }) ?? undefined),
    clear() {
      field.value = initial;
    },
  };
}

function takeDroppedFiles(sheet: HTMLElement, take: (file: File | undefined) => void): void {
  for (const type of ["dragenter", "dragover", "dragleave", "drop"] as const)
    sheet.addEventListener(type, (event) => {
      if (!event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      sheet.classList.toggle("is-over", type === "dragenter" || type === "dragover");
      if (type === "drop") take(event.dataTransfer.files[0]);
    });
}
