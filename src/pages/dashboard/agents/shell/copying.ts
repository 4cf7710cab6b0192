/**
 * What copied words take along into a mail or a document. The browser writes the page's colours into them, so from a dark
 * window they came white on white. They are copied from a light one.
 */
export function bindCopying(): void {
  document.addEventListener("copy", () => {
    document.body.dataset.themeSample = "light";
    // The browser copies right after this event, and draws nothing before the next frame.
    requestAnimationFrame(() => delete document.body.dataset.themeSample);
  });
}
