/**
 * A page may ask for the path of a file inside the event that brought it, but only the host knows paths, and the host
 * can't be asked without waiting. So an event with files is held back, the paths are fetched, and the event is sent
 * again with the same files in it.
 */
export interface FilePaths {
  pathOf(file: unknown): string;
  /** A file of a batch, for the host to look at. */
  file(batch: number, index: number): File | undefined;
  settle(batch: number, paths: string[]): void;
}

export function holdFileEvents(target: Window, ask: (batch: number, count: number) => void): FilePaths {
  const paths = new WeakMap<File, string>();
  const waiting = new Map<number, { files: File[]; again(): void }>();
  let lastBatch = 0;

  /** True when the event has to wait; `again` runs once every path is known. */
  function holds(event: Event, files: File[], again: () => void): boolean {
    if (!event.isTrusted || files.every((file) => paths.has(file))) return false;
    event.stopImmediatePropagation();
    waiting.set(++lastBatch, { files, again });
    ask(lastBatch, files.length);
    return true;
  }

  const on = <Type extends keyof WindowEventMap>(
    type: Type,
    listener: (event: WindowEventMap[Type]) => void,
  ) => target.addEventListener(type, listener as EventListener, true);

  on("drop", (event) => {
    const carried = event.dataTransfer;
    if (!carried || carried.files.length === 0) return;
    const copy = copyOf(carried);
    const where = event.target;
    const held = holds(event, [...carried.files], () => {
      where?.dispatchEvent(
        new DragEvent("drop", { ...placeOf(event), bubbles: true, cancelable: true, dataTransfer: copy }),
      );
    });
    if (held) event.preventDefault();
  });

  on("paste", (event) => {
    const carried = event.clipboardData;
    // A copied picture is no file on disk, and has no path to wait for: an Enter right after it would come first.
    if (!carried || ![...carried.items].some((item) => item.webkitGetAsEntry())) return;
    const copy = copyOf(carried);
    const where = event.target;
    const held = holds(event, [...carried.files], () => {
      const again = new ClipboardEvent("paste", {
        bubbles: true,
        cancelable: true,
        composed: true,
        clipboardData: copy,
      });
      const text = copy.getData("text/plain");
      // The browser would have pasted the text at the first event, if the page had left that alone.
      if (where?.dispatchEvent(again) && text) document.execCommand("insertText", false, text);
    });
    if (held) event.preventDefault();
  });

  for (const type of ["input", "change"] as const) {
    on(type, (event) => {
      const field = event.target;
      if (!(field instanceof HTMLInputElement) || field.type !== "file" || !field.files?.length) return;
      holds(event, [...field.files], () => field.dispatchEvent(new Event(type, { bubbles: true })));
    });
  }

  return {
    pathOf: (file) => (file instanceof File && paths.get(file)) || "",
    file: (batch, index) => waiting.get(batch)?.files[index],
    settle(batch, found) {
      const held = waiting.get(batch);
      waiting.delete(batch);
      for (const [index, file] of held?.files.entries() ?? []) paths.set(file, found[index] ?? "");
      held?.again();
    },
  };
}

/** What an event carries can only be read while the event runs. */
function copyOf(carried: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const file of carried.files) copy.items.add(file);
  for (const type of carried.types) {
    if (type !== "Files") copy.setData(type, carried.getData(type));
  }
  return copy;
}

function placeOf({
  clientX,
  clientY,
  screenX,
  screenY,
  altKey,
  ctrlKey,
  metaKey,
  shiftKey,
}: DragEvent): DragEventInit {
  return { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey };
}
