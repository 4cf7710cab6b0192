/** A list of files and folders that stays quick with ten thousand of them: only the rows in sight are elements. */
import type { FolderEntry } from "../chromium/dialogs/messages.ts";
import { h, icon } from "./elements.ts";
import { strokeHere } from "./keys.ts";
import { withWholeText } from "./tooltips.ts";

export interface FileListParts {
  multiple: boolean;
  /** Whether an entry can be chosen. The others are shown too, so that the user sees where they are. */
  canSelect(entry: FolderEntry): boolean;
  onSelect(): void;
  onOpen(entry: FolderEntry): void;
}

export interface FileList {
  element: HTMLElement;
  /** `start` names the row where the keyboard begins, which is selected too unless that is left out. */
  show(entries: FolderEntry[], start: string, isSelected?: boolean): void;
  selected(): FolderEntry[];
  /** Changes the words that stand where no row does. */
  setEmptyText(text: string): void;
  focus(): void;
}

const ROW = 28;
/** Rows drawn beyond both edges, so that quick scrolling shows no gap. */
const SPARE = 8;
const TYPING_PAUSE_MS = 1000;

type Column = "name" | "changed" | "size";

export function createFileList(parts: FileListParts): FileList {
  // Not at the top of the file: a page takes 20 ms to make its first formatter, and every window would wait for that.
  const names = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  const dates = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });
  let rows: FolderEntry[] = [];
  let selection = new Set<FolderEntry>();
  /** Where the keyboard is, and where a selection with Shift began; -1 before the first step. */
  let current = -1;
  let anchor = -1;
  let sorted: { by: Column; descending: boolean } = { by: "name", descending: false };
  let typed = "";
  let typedAt = 0;
  const drawn = new Map<number, HTMLElement>();

  const headings = (["name", "changed", "size"] as const).map((by) =>
    h("button", {
      type: "button",
      className: by,
      textContent: { name: "Name", changed: "Changed", size: "Size" }[by],
      onclick: () => sortBy(by),
    }),
  );
  const headingRow = h("div", { className: "headings" }, ...headings);
  const field = h("div", { className: "rows" });
  const nothing = h("p", { className: "nothing" });
  const list = h(
    "div",
    { className: "list", role: "listbox", tabIndex: 0, ariaLabel: "Files and folders" },
    field,
  );
  list.ariaMultiSelectable = String(parts.multiple);
  const element = h("div", { className: "files" }, headingRow, list, nothing);

  function arrange(): void {
    const compare = {
      name: (one: FolderEntry, other: FolderEntry) => names.compare(one.name, other.name),
      changed: (one: FolderEntry, other: FolderEntry) => one.changed - other.changed,
      size: (one: FolderEntry, other: FolderEntry) => one.size - other.size,
    }[sorted.by];
    const turn = sorted.descending ? -1 : 1;
    rows.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || turn * compare(one, other));
    for (const heading of headings) {
      const isSorted = heading.className === sorted.by;
      heading.ariaLabel = isSorted
        ? `${heading.textContent}, sorted ${sorted.descending ? "down" : "up"}`
        : null;
      heading.dataset.sorted = isSorted ? (sorted.descending ? "down" : "up") : "";
    }
    redraw();
  }

  function sortBy(by: Column): void {
    // Dates and sizes begin with the newest and the largest, which users mostly look for.
    sorted = { by, descending: sorted.by === by ? !sorted.descending : by !== "name" };
    const at = rows[current];
    arrange();
    if (at) moveTo(rows.indexOf(at), false);
  }

  // -------------------------------------------------------------------------------------------------------- rows

  function redraw(): void {
    drawn.clear();
    field.replaceChildren();
    field.style.height = `${rows.length * ROW}px`;
    nothing.hidden = rows.length > 0;
    // The columns stay in line beside a scroll bar.
    headingRow.style.marginRight = `${list.offsetWidth - list.clientWidth}px`;
    drawInSight();
  }

  function drawInSight(): void {
    const from = Math.max(0, Math.floor(list.scrollTop / ROW) - SPARE);
    const to = Math.min(rows.length, Math.ceil((list.scrollTop + list.clientHeight) / ROW) + SPARE);
    for (const [index, row] of drawn) {
      if (index >= from && index < to) continue;
      row.remove();
      drawn.delete(index);
    }
    for (let index = from; index < to; index++) {
      if (drawn.has(index)) continue;
      const row = drawRow(rows[index]!, index);
      drawn.set(index, row);
      field.append(row);
    }
    mark();
  }

  function drawRow(entry: FolderEntry, index: number): HTMLElement {
    const row = h(
      "div",
      { id: `row-${index}`, className: "row", role: "option" },
      icon(entry.isFolder ? "folder" : "file"),
      withWholeText(h("span", { className: "name", textContent: entry.name })),
      h("span", {
        className: "changed",
        dir: "auto",
        textContent: entry.changed ? dates.format(entry.changed) : "",
      }),
      h("span", { className: "size", textContent: entry.isFolder ? "" : sizeText(entry.size) }),
    );
    row.ariaSetSize = String(rows.length);
    row.ariaPosInSet = String(index + 1);
    row.ariaDisabled = String(!parts.canSelect(entry));
    row.style.top = `${index * ROW}px`;
    return row;
  }

  function mark(): void {
    for (const [index, row] of drawn) {
      row.ariaSelected = String(selection.has(rows[index]!));
      row.classList.toggle("current", index === current);
    }
    if (current >= 0) list.setAttribute("aria-activedescendant", `row-${current}`);
    else list.removeAttribute("aria-activedescendant");
  }

  // --------------------------------------------------------------------------------------------------- selecting

  function select(chosen: FolderEntry[]): void {
    selection = new Set(chosen.filter(parts.canSelect));
    mark();
    parts.onSelect();
  }

  function moveTo(index: number, extending: boolean): void {
    if (rows.length === 0) return;
    current = Math.max(0, Math.min(index, rows.length - 1));
    if (!extending || anchor < 0) anchor = current;
    const top = current * ROW;
    if (top < list.scrollTop) list.scrollTop = top;
    else if (top + ROW > list.scrollTop + list.clientHeight) list.scrollTop = top + ROW - list.clientHeight;
    drawInSight();
    select(rows.slice(Math.min(anchor, current), Math.max(anchor, current) + 1));
  }

  function typeAhead(letter: string, now: number): void {
    typed = now - typedAt > TYPING_PAUSE_MS ? letter : typed + letter;
    typedAt = now;
    // One more letter may still fit the same row; a first one looks further.
    const from = typed.length > 1 ? Math.max(current, 0) : current + 1;
    const inTurn = [...rows.slice(from), ...rows.slice(0, from)];
    const found = inTurn.find(({ name }) => names.compare(name.slice(0, typed.length), typed) === 0);
    if (found) moveTo(rows.indexOf(found), false);
  }

  list.addEventListener("scroll", drawInSight);
  new ResizeObserver(drawInSight).observe(list);

  const entryAt = (event: MouseEvent) => {
    const index = Math.floor((event.clientY - field.getBoundingClientRect().top) / ROW);
    return index < rows.length ? index : -1;
  };

  list.addEventListener("mousedown", (event) => {
    // The scroll bar belongs to the list, but not to its rows.
    if (event.button !== 0 || event.offsetX > list.clientWidth) return;
    typed = "";
    const index = entryAt(event);
    const entry = rows[index];
    if (!entry) {
      current = anchor = -1;
      select([]);
    } else if (parts.multiple && (event.ctrlKey || event.metaKey)) {
      current = anchor = index;
      select(
        selection.has(entry) ? [...selection].filter((other) => other !== entry) : [...selection, entry],
      );
    } else moveTo(index, parts.multiple && event.shiftKey);
  });

  list.addEventListener("dblclick", (event) => {
    const entry = rows[entryAt(event)];
    if (entry && parts.canSelect(entry)) parts.onOpen(entry);
  });

  list.addEventListener("keydown", (event) => {
    if (event.altKey || event.isComposing) return;
    const page = Math.max(1, Math.floor(list.clientHeight / ROW) - 1);
    const steps: Record<string, number> = {
      ArrowDown: current + 1,
      ArrowUp: current < 0 ? rows.length - 1 : current - 1,
      PageDown: current + page,
      PageUp: current - page,
      Home: 0,
      End: rows.length - 1,
    };
    const { key, control, meta } = strokeHere(event);
    const withCommand = control || meta;
    const isTyping = typed !== "" && event.timeStamp - typedAt <= TYPING_PAUSE_MS;
    // An Enter after a name that isn't in the list must not choose the whole folder.
    const isLost = event.key === "Enter" && typed !== "" && selection.size === 0;
    if (event.key in steps && !withCommand) {
      typed = "";
      moveTo(steps[event.key]!, parts.multiple && event.shiftKey);
    } else if (key === "a" && withCommand && parts.multiple) select(rows);
    else if (event.key === "Enter" && !withCommand && !event.repeat && selection.size === 1) {
      parts.onOpen([...selection][0]!);
    } else if (event.key.length === 1 && !withCommand && (isTyping || !/[\s/~\\]/.test(event.key))) {
      typeAhead(event.key, event.timeStamp);
    } else if (!isLost) return;
    event.preventDefault();
  });

  return {
    element,
    show(entries, startName, isSelected = true) {
      rows = [...entries];
      selection = new Set();
      current = anchor = -1;
      typed = "";
      list.scrollTop = 0;
      arrange();
      const start = startName ? rows.findIndex((entry) => entry.name === startName) : -1;
      if (start >= 0) moveTo(start, false);
      if (start < 0 || !isSelected) select([]);
    },
    selected: () => [...selection],
    setEmptyText(text) {
      nothing.textContent = text;
    },
    // The box gives the list the keyboard as it opens. Only a user who comes to it by Tab needs a frame
    // around it.
    focus: () => list.focus({ preventScroll: true, focusVisible: false }),
  };
}

const UNITS = ["bytes", "KB", "MB", "GB", "TB"];

function sizeText(bytes: number): string {
  const step = Math.min(UNITS.length - 1, Math.floor(Math.log10(Math.max(bytes, 1)) / 3));
  const count = bytes / 1000 ** step;
  return `${count.toLocaleString(undefined, { maximumFractionDigits: step > 0 && count < 10 ? 1 : 0 })} ${UNITS[step]}`;
}
