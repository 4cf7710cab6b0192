/**
 * The colours and the font of what the host draws itself. The app sets the `--host-*` properties on the root, in the
 * style sheet of its `Look`; without them the system's own colours stand.
 */
export const THEME = `
:host {
  --face: var(--host-surface, Canvas);
  --field: var(--host-field, Field);
  --text: var(--host-text, CanvasText);
  --quiet: var(--host-text-muted, GrayText);
  --line: var(--host-line, #8883);
  --edge: var(--host-line-strong, #8886);
  --press: var(--host-hover, #8883);
  --accent: var(--host-accent, Highlight);
  --accent-press: var(--host-accent-press, Highlight);
  --accent-text: var(--host-accent-text, LinkText);
  --on-accent: var(--host-on-accent, HighlightText);
  --ring: var(--host-ring, Highlight);
  --caution: var(--host-warning, orange);
  --bad: var(--host-danger, red);
  --shadow: var(--host-shadow, #0006);
  --backdrop: var(--host-backdrop, #0008);
  --font: var(--host-font, system-ui, sans-serif);
}
`;
