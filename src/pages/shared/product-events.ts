/** One event of product analytics. It never fails its caller; the main process keeps only the names it knows. */
export function productEvent(name: string, props: Record<string, unknown> = {}): void {
  window.zpDash.track(name, props).catch(() => {});
}
