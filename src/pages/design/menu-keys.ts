/** What the keyboard drives in an open menu. */
export interface MenuControls {
  /** The enabled items, in order. */
  rows: HTMLElement[];
  /** The index of the highlighted row, or -1. */
  active(): number;
  highlight(index: number): void;
  pick(index: number): void;
  close(): void;
}

const TYPE_AHEAD_MS = 700;

export function menuKeys(menu: MenuControls): (event: KeyboardEvent) => void {
  const { rows } = menu;
  const search = typeAhead(rows);

  function moveTo(index: number): void {
    menu.highlight(index);
    rows[index]?.scrollIntoView({ block: "nearest" });
  }

  /** Acts on a key, and says whether the menu has a use for it. */
  function press(key: string): boolean {
    const active = menu.active();
    if (key === "ArrowDown") moveTo((active + 1) % rows.length);
    else if (key === "ArrowUp") moveTo((active > 0 ? active : rows.length) - 1);
    else if (key === "Home") moveTo(0);
    else if (key === "End") moveTo(rows.length - 1);
    else if (key === "Tab") menu.close();
    else if ((key === "Enter" || key === " ") && active >= 0) menu.pick(active);
    else return false;
    return true;
  }

  return (event) => {
    if (event.key === "Escape") {
      event.preventDefault();
      return menu.close();
    }
    // A popover has no rows. All keys but Escape belong to its fields.
    if (rows.length === 0) return;
    if (press(event.key)) return event.preventDefault();
    if (!/^\S$/u.test(event.key)) return;
    const found = search(event.key);
    if (found >= 0) moveTo(found);
  };
}

/** Takes letter after letter, and gives the first row that begins with them, or -1. */
function typeAhead(rows: HTMLElement[]): (letter: string) => number {
  let typed = "";
  let pause: number | undefined;
  return (letter) => {
    typed += letter.toLowerCase();
    clearTimeout(pause);
    pause = window.setTimeout(() => {
      typed = "";
    }, TYPE_AHEAD_MS);
    return rows.findIndex((row) => row.textContent.trim().toLowerCase().startsWith(typed));
  };
}
