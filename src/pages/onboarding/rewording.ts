/** Texts are written for a Mac. This page's bridge doesn't name the system, so the browser is asked. */
export function forThisComputer(text: string): string {
  return navigator.platform.startsWith("Mac") ? text : text.replaceAll(/\b(this|your) Mac\b/g, "$1 computer");
}
