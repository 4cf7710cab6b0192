/** What the scripts in pages of other sites share: the events of the user's own doing. */

type Events = WindowEventMap & DocumentEventMap;

/**
 * Listens to what the user does. Events of the page's own making don't count, or it could open the app's
 * pop-ups with them.
 */
export function on<Type extends keyof Events>(
  type: Type,
  listener: (event: Events[Type], target: Element) => void,
): void {
  const heard = (event: Event) =>
    event.isTrusted && listener(event as Events[Type], event.composedPath()[0] as Element);
  // Without `passive: false`, a window's listener for the wheel can't prevent anything.
  addEventListener(type, heard, { capture: true, passive: false });
}

/**
 * Runs in place of the browser's own answer to an event: after the page's listeners, unless one of them prevents it. A
 * listener that stops the event can't be heard of from this world, so every stop on its way up is looked at.
 */
export function afterPage(event: Event, run: () => void): void {
  const listening = new AbortController();
  const look = (seen: Event) => {
    if (seen !== event || (!event.cancelBubble && event.currentTarget !== window)) return;
    if (!event.defaultPrevented) run();
  };
  for (const stop of event.composedPath())
    stop.addEventListener(event.type, look, { signal: listening.signal, passive: false });
  setTimeout(() => listening.abort());
}

export function rectOf(element: Element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}
