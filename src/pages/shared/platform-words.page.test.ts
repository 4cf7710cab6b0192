import { assert, test } from "../../../test/pages/harness.ts";
import { here } from "./platform-words.ts";

test("a Mac's keys and words read as each system has them", () => {
  for (const [platform, written, read] of [
    ["win32", "Save (⇧⌘S), ⌃⌘F or ⌘ and a click", "Save (Ctrl+Shift+S), Ctrl+F or Ctrl and a click"],
    ["win32", "Show in Finder on your Mac, a MacBook", "Show in File Explorer on your PC, a MacBook"],
    ["linux", "Hold Command on this Mac, or Cmd+K", "Hold Ctrl on this computer, or Ctrl+K"],
    ["darwin", "⇧⌘S on this Mac", "⇧⌘S on this Mac"],
  ] as const) {
    Object.assign(window, { zpDash: { platform } });
    assert.equal(here(written), read);
  }
});
