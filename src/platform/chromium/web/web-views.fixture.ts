/** Web views with no app around them. */
import type { WebViewOwner } from "../../web-view.ts";
import { findBrowser } from "../find-browser.ts";
import { createWebViews, type WebViewParts } from "./index.ts";

const nothing = () => {};
const BOUNDS = { x: 0, y: 0, width: 1440, height: 900 };

/** Their browser has no display. */
export const webViewsIn = (
  profile: string,
  parts: Pick<WebViewParts, "frameScript"> & Partial<WebViewParts>,
) =>
  createWebViews({
    // The browser copies by the keys of its own system.
    os: process.platform === "darwin" ? "darwin" : "linux",
    browser: {
      program: findBrowser({ os: "linux", env: process.env })!,
      profile,
      display: false,
      isRoot: process.getuid?.() === 0,
    },
    clipboard: { async writeText() {}, writeImage: async () => true },
    displays: () => [{ id: 1, bounds: BOUNDS, workArea: BOUNDS, scaleFactor: 1 }],
    look: () => ({ tone: "light", background: "#ffffff" }),
    windows: null,
    windowAround: async () => null,
    onCovered: () => nothing,
    setKeysOfApp: nothing,
    openForeignLink: nothing,
    log: nothing,
    ...parts,
  });

/** Lets the page go anywhere, and opens nothing for it. */
export const ownerOf = (changes: Partial<WebViewOwner> = {}): WebViewOwner => ({
  mayNavigate: () => true,
  windowRequested: nothing,
  programRequested: nothing,
  chooseFiles: async () => [],
  loadStarted: nothing,
  changed: nothing,
  loadFailed: nothing,
  gone: nothing,
  closed: nothing,
  downloadRefused: nothing,
  copied: nothing,
  used: nothing,
  ...changes,
});
