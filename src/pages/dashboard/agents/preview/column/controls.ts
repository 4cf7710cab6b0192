/** What both halves of the column are built from. */

/** The class of the preview's own menus, which close when it does. */
export const PREVIEW_MENU = "agent-preview-menu";

/** Leaves a node that is there already alone, with its scroll position and its caret. */
export function holdOnly(holder: HTMLElement, node: Node | undefined): void {
  if (holder.firstChild !== (node ?? null)) holder.replaceChildren(...(node ? [node] : []));
}

export interface Drag {
  /** A press that moves less stays a click. */
  threshold: number;
  move(event: PointerEvent): void;
  end?(hasMoved: boolean): void;
}

/** Follows the pointer from a press to its release, wherever it goes. */
export function followDrag(press: PointerEvent, { threshold, move, end }: Drag): void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let hasMoved = false;

  function follow(event: PointerEvent): void {
    const distance = Math.hypot(event.screenX - press.screenX, event.screenY - press.screenY);
    if (!hasMoved && distance < threshold) return;
    // From here on it is no press any more, and the view draws again.
    if (!hasMoved) document.documentElement.setPointerCapture(event.pointerId);
    hasMoved = true;
    move(event);
  }

  function release(): void {
    listening.abort();
    if (hasMoved) swallowNextClick();
    end?.(hasMoved);
  }

  window.addEventListener("pointermove", follow, options);
  window.addEventListener("pointerup", release, options);
  window.addEventListener("pointercancel", release, options);
}

/** Sends only the latest value, once a frame. `flush` sends one that still waits. */
export function oncePerFrame<Value>(send: (value: Value) => void) {
  let waiting: [Value] | null = null;
  function flush(): void {
    if (waiting) send(waiting[0]);
    waiting = null;
  }
  function ask(value: Value): void {
    if (!waiting) requestAnimationFrame(flush);
    waiting = [value];
  }
  return { ask, flush };
}

/** The release of a drag is no click on what lies under it. */
function swallowNextClick(): void {
  const swallow = (event: Event) => event.stopPropagation();
  window.addEventListener("click", swallow, { capture: true, once: true });
  setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
}
