/** What a browser draws outside a page's own picture: lists and pickers, the context menu, and the page's questions. */
import type { Point } from "../../../common/contract/records/geometry.ts";
import type {
  ViewDialog,
  ViewMenu,
  ViewOption,
  ViewPicker,
} from "../../../common/contract/records/web-view.ts";
import { isCloseTabKey } from "../../../common/rules/preview/keys.ts";
import { writeClipboard } from "../../design/copy-button.ts";
import { h } from "../../design/elements.ts";
import { type MenuItem, type MenuOptions, menu } from "../../design/menu.ts";
import type { Stage } from "./stage.ts";
import { createSuggestions } from "./suggestions.ts";

export function createPopups(stage: Stage) {
  const { keys, send } = stage;
  let menuIsOpen = false;
  let field: HTMLElement | null = null;
  let question: HTMLElement | null = null;
  let hint: HTMLElement | null = null;
  let pointer: Point = { x: 0, y: 0 };
  stage.surface.addEventListener("mousemove", (event) => {
    pointer = event;
  });

  /**
   * A page can only open a pop-up while it has the focus. Otherwise it could take the keyboard from the rest
   * of the app.
   */
  const hasKeyboard = () => stage.element.contains(document.activeElement);

  function inWindow({ x, y }: Point): Point {
    const { left, top } = stage.surface.getBoundingClientRect();
    return { x: left + x / stage.zoom, y: top + y / stage.zoom };
  }

  function openMenu(at: Point, options: MenuOptions): void {
    menuIsOpen = true;
    menu.open({
      ...options,
      point: inWindow(at),
      onClose() {
        menuIsOpen = false;
      },
    });
  }

  function openList({ rect, options }: ViewPicker & { kind: "select" }): void {
    const items = optionItems(options, (index) => send({ type: "pick", value: String(index) }));
    openMenu({ x: rect.x, y: rect.y + rect.height }, { items, keyboard: true, className: "web-view__list" });
  }

  /** Opens the browser's own picker on an invisible field of ours, which lies where the page's field does. */
  function openField({ rect, type, value, min, max, step }: ViewPicker & { kind: "field" }): void {
    const input = h("input", { class: "web-view__field", tabindex: -1, "aria-hidden": "true" });
    Object.assign(input, { type, min, max, step, value });
    const [left, top, width, height] = [rect.x, rect.y, rect.width, rect.height].map(
      (one) => `${one / stage.zoom}px`,
    );
    Object.assign(input.style, { left, top, width, height });
    input.addEventListener("change", () => send({ type: "pick", value: input.value }));
    field?.remove();
    field = stage.element.appendChild(input);
    // A field that has not been laid out opens its picker in the window's corner.
    input.getBoundingClientRect();
    try {
      input.showPicker();
    } catch {
      // The browser opens it only shortly after a click or a key. The page's own field can still be typed
      // into.
    }
  }

  const suggestions = createSuggestions((value) => send({ type: "pick", value }));

  function suggest({ rect, suggestions: shown }: ViewPicker & { kind: "suggestions" }): void {
    suggestions.show(shown, inWindow({ x: rect.x, y: rect.y + rect.height }));
  }

  function closeQuestion(): void {
    const hadKeyboard = question?.contains(document.activeElement);
    question?.remove();
    question = null;
    stage.surface.inert = false;
    if (hadKeyboard) keys.focus({ preventScroll: true });
  }

  return {
    /** The app's tooltips belong to elements, so the page's tooltip gets an element under the pointer. */
    showTooltip(text: string): void {
      hint?.remove();
      if (!text) return;
      const { left, top } = stage.surface.getBoundingClientRect();
      const style = `left: ${pointer.x - left}px; top: ${pointer.y - top}px`;
      hint = stage.surface.appendChild(h("span", { class: "web-view__hint", "data-tip": text, style }));
    },

    showPicker(picker: ViewPicker): void {
      if (!hasKeyboard()) return;
      if (picker.kind === "field") openField(picker);
      else if (picker.kind === "suggestions") suggest(picker);
      else openList(picker);
    },

    showMenu(asked: ViewMenu): void {
      if (hasKeyboard()) openMenu(asked, { items: contextItems(asked, stage) });
    },

    /** It covers only this element, so a page that asks without end costs only its tab. */
    showDialog(dialog: ViewDialog | null): void {
      const takesKeyboard = hasKeyboard();
      closeQuestion();
      if (!dialog) return;
      question = buildQuestion(dialog, (accept, text) => send({ type: "answer", accept, text }));
      stage.element.append(question);
      if (takesKeyboard) question.querySelector<HTMLElement>("input, [type=submit]")!.focus();
      question.querySelector<HTMLInputElement>("input:focus")?.select();
      stage.surface.inert = true;
    },

    takesKey: suggestions.takesKey,

    close(): void {
      if (menuIsOpen) menu.close(true);
      suggestions.close();
      field?.remove();
      hint?.remove();
      closeQuestion();
    },
  };
}

function optionItems(options: ViewOption[], pick: (index: number) => void): MenuItem[] {
  return options.flatMap(({ index, label, group, selected, disabled }, place): MenuItem[] => {
    const item = { label, checked: selected, disabled, act: () => pick(index) };
    if (group === (options[place - 1]?.group ?? "")) return [item];
    return [group ? { header: true, label: group } : "-", item];
  });
}

function contextItems({ editable, hasSelection, link }: ViewMenu, { send }: Stage): MenuItem[] {
  const paste = async () =>
    send({ type: "paste", text: await navigator.clipboard.readText(), html: "", png: "" });
  const items: (MenuItem | false)[] = [
    link !== "" && { label: "Copy link", act: () => writeClipboard(link) },
    editable && {
      label: "Cut",
      disabled: !hasSelection,
      act: () => send({ type: "command", command: "cut" }),
    },
    { label: "Copy", disabled: !hasSelection, act: () => send({ type: "command", command: "copy" }) },
    editable && { label: "Paste", act: paste },
    { label: "Select all", act: () => send({ type: "command", command: "selectAll" }) },
  ];
  return items.filter((item) => item !== false);
}

function buildQuestion(dialog: ViewDialog, answer: (accept: boolean, text: string) => void): HTMLElement {
  const { type, defaultText } = dialog;
  const leaves = type === "beforeunload";
  // The title names the site, so that its words can't pass for the app's.
  const title = leaves ? "Leave this page?" : `${URL.parse(dialog.url)?.host || "This page"} says`;
  const message = leaves ? "Changes you made may not be saved." : dialog.message;
  const input =
    type === "prompt" && h("input", { class: "t-field", value: defaultText, "aria-label": message || title });
  const cancel = () => answer(false, "");
  const form = h(
    "form",
    { class: "t-dialog t-dialog--alert" },
    h("h2", { class: "t-dialog__title" }, title),
    h("p", { class: "t-dialog__text" }, message),
    input && h("div", { class: "t-dialog__body" }, input),
    h(
      "div",
      { class: "t-dialog__foot" },
      type !== "alert" && h("button", { type: "button", class: "t-btn", click: cancel }, "Cancel"),
      h("button", { type: "submit", class: "t-btn t-btn--primary" }, leaves ? "Leave" : "OK"),
    ),
  );
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    answer(true, input ? input.value : "");
  });
  form.addEventListener("keydown", (event) => {
    // The key that closes a tab must reach the preview column. If nothing handled it, it would close the
    // whole window.
    if (!isCloseTabKey(event)) event.stopPropagation();
    if (event.key === "Escape" && !event.isComposing) cancel();
  });
  return h("div", { class: "web-view__question", role: "alertdialog", "aria-label": title }, form);
}
