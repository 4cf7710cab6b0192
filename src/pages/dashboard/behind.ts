/**
 * The code that the page reads right behind its first paint. All code that is read later may import from it.
 */
export { createScreen } from "./agents/screen.ts";
