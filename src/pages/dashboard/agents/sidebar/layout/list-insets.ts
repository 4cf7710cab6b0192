/** Lets the sidebar's lists line up, whichever of them shows a scroll bar. */
export function bindNavListInsets(pane: HTMLElement): void {
  const lists = [...pane.querySelectorAll<HTMLElement>(".agent-nav-list")];
  let frame = 0;

  function sync(): void {
    const shown = lists.filter((list) => list.offsetWidth > 0);
    const gutters = shown.map((list) => list.offsetWidth - list.clientWidth);
    for (const [index, list] of shown.entries()) setLength(list, "--agent-list-gutter", gutters[index]!);
    if (shown.length > 0) setLength(pane, "--agent-nav-gutter", Math.max(...gutters));
  }

  const observer = new ResizeObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(sync);
  });
  for (const list of lists) observer.observe(list);
}

function setLength({ style }: HTMLElement, property: string, pixels: number): void {
  if (style.getPropertyValue(property) !== `${pixels}px`) style.setProperty(property, `${pixels}px`);
}
