import { h } from "../../design/elements.ts";

/** Puts a text box in the place of an element. Resolves to the entered text, or to null after Escape. */
export function promptInline(anchor: HTMLElement, text: string, placeholder: string): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  let isOver = false;
  const box = h("input", {
    type: "text",
    class: "t-field meeting-inline",
    value: text,
    placeholder,
    "aria-label": placeholder,
    // The elements around the box must not react to the click, nor the screen to the keys.
    click: (event: Event) => event.stopPropagation(),
    blur: () => end(box.value.trim()),
    keydown(event: KeyboardEvent) {
      event.stopPropagation();
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      // The element gets the focus back, and this key must not press it.
      event.preventDefault();
      end(event.key === "Enter" ? box.value.trim() : null);
    },
  });

  function end(answer: string | null): void {
    if (isOver) return;
    isOver = true;
    const hadFocus = document.activeElement === box;
    box.replaceWith(anchor);
    if (hadFocus) anchor.focus();
    resolve(answer);
  }

  anchor.replaceWith(box);
  box.focus();
  box.select();
  return promise;
}
