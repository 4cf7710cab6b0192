/** What the page reads right behind its first paint. Every part that is read later may build on it. */
export { createScreen } from "./agents/screen.ts";
