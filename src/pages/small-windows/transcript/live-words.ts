/** The box over the dictation pill, with the words heard so far. Its window lets every click through. */
import { h, setText } from "../../design/elements.ts";

export function buildLiveWords(): HTMLElement {
  // Loads the typeface before the first text needs it. Otherwise the first words would be drawn in another
  // one.
  void document.fonts.load(`14px ${getComputedStyle(document.body).fontFamily}`);
  const box = h("div", { class: "live-words", role: "status", hidden: true });
  window.zenpodTranscript.onUpdate((heard) => {
    const text = heard?.text ?? "";
    setText(box, text);
    box.hidden = !text;
    // The newest line is the one that counts.
    box.scrollTop = box.scrollHeight;
    box.classList.toggle("is-clipped", box.scrollTop > 0);
  });
  return box;
}
