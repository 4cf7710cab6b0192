/** Calls `moved` whenever an element lies elsewhere in the window, for whatever reason, until it has left the page. */
export function followPlace(element: Element, moved: () => void): void {
  let observer: IntersectionObserver | undefined;

  /** The observed area has the element's own edges, so any move cuts off a part of the element. */
  function observe(share = 1): void {
    observer?.disconnect();
    const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
    if (width === 0 || height === 0) return;
    const isOutside = top >= innerHeight || right <= 0 || bottom <= 0 || left >= innerWidth;
    // An element outside the window is observed at the window's edges, where it will slide in.
    const edges = isOutside ? [0, 0, 0, 0] : [top, innerWidth - right, innerHeight - bottom, left];
    let isFirst = true;
    observer = new IntersectionObserver(
      ([entry]) => {
        const seen = entry!.intersectionRatio;
        // A part is cut off from the start if the element has moved by then, or has no edges at whole pixels.
        if (!isFirst || seen !== share) moved();
        if (!isFirst || (seen !== share && seen > 0)) observe(isFirst ? seen : 1);
        isFirst = false;
      },
      {
        root: document,
        rootMargin: edges.map((edge) => `${-Math.floor(edge)}px`).join(" "),
        threshold: [0, share],
      },
    );
    observer.observe(element);
  }
  new ResizeObserver(() => observe()).observe(element);
}
