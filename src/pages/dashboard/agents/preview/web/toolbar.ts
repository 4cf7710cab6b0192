/** The row over a web tab: back, forward, reload, the address with its bookmarks, and the ways out of the panel. */

import {
  mayBeLocalFile,
  normalizeBrowserAddress,
  readableAddress,
} from "../../../../../common/rules/preview/address.ts";
import { h } from "../../../../design/elements.ts";
import { iconButton, relabel } from "../../../../design/icon-button.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { changedLate } from "../../../../design/late-change.ts";
import { plain } from "../../../../shared/key-presses.ts";
import { flashNote } from "../../model/notes.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { closeTab } from "../tabs/closing.ts";
import { fileAt, openExternal, openPath } from "../tabs/file-tabs.ts";
import { expectPage } from "../tabs/page-box.ts";
import { activeTab } from "../tabs/places.ts";
import { canPopOut, popOut, putBack, reloadTab, sendTo, steerPage } from "../tabs/web-tabs.ts";
import { createBookmarks } from "./bookmarks.ts";
import { createEnglishButton } from "./english.ts";

export function createToolbar() {
  const button = (id: string, icon: IconName, label: string, act: (tab: PreviewTab) => unknown) =>
    iconButton(icon, label, () => act(activeTab()!), id);
  const back = button("agentPreviewBack", "chevron-left", "Back", (tab) =>
    steerPage(tab, { action: "back" }),
  );
  const forward = button("agentPreviewForward", "chevron-right", "Forward", (tab) =>
    steerPage(tab, { action: "forward" }),
  );
  const reload = button("agentPreviewReload", "retry", "Reload", stopOrReload);
  const renew = h(
    "button",
    {
      id: "agentPreviewRenew",
      type: "button",
      class: "t-btn t-btn--plain t-btn--sm",
      "aria-label": "Reload to see changes",
      "data-tip": "What you have filled in will be gone",
      click: () => stopOrReload(activeTab()!),
    },
    h("span", {}, "Reload", h("span", {}, " to see changes")),
  );
  const move = button("agentPreviewPopOut", "window", "Open in new window", (tab) =>
    tab.detached ? putBack(tab) : popOut(tab),
  );
  const outside = button("agentPreviewOpenExternal", "external", "Open in default browser", openExternal);
  const lock = iconElement("lock", 12, "agent-preview-address-lock");
  const field = h("input", {
    id: "agentPreviewAddress",
    type: "text",
    "aria-label": "Address",
    placeholder: "Enter an address or search",
    autocomplete: "off",
    spellcheck: "false",
    focus: () => expectPage(activeTab()!),
    input: () => expectPage(activeTab()!),
    mousedown: selectAtFirstClick,
    keydown: dropTyping,
  });
  const bookmarks = createBookmarks();
  const english = createEnglishButton();
  const form = h(
    "form",
    { id: "agentPreviewAddressForm", submit: navigateBrowser },
    lock,
    field,
    bookmarks.star,
  );
  const element = h(
    "div",
    { id: "agentPreviewBrowserTools" },
    back,
    forward,
    reload,
    renew,
    form,
    english.button,
    bookmarks.button,
    move,
    outside,
  );
  /** What the field was last filled for. A page that only reports a title never throws away what is being typed. */
  let filledFor = "";

  function drawnFor(tab: PreviewTab): HTMLElement {
    const url = readableAddress(tab.url ?? "");
    const isTyping = filledFor === `${tab.id} ${url}` && document.activeElement === field;
    // Writing the same text again would clear the field's undo.
    if (!isTyping && field.value !== url) field.value = url;
    filledFor = `${tab.id} ${url}`;
    lock.classList.toggle("is-insecure", url !== "" && !url.startsWith("https:"));
    back.disabled = !tab.canGoBack;
    forward.disabled = !tab.canGoForward;
    reload.disabled = !url;
    // The button appears where the address began, and a press there may be meant for that.
    if (tab.isOld && renew.hidden) changedLate(renew);
    renew.hidden = !tab.isOld;
    if (tab.loading) relabel(reload, "x", "Stop loading");
    else relabel(reload, "retry", "Reload");
    if (tab.detached) relabel(move, "dock", "Put back in panel");
    else relabel(move, "window", "Open in new window");
    move.hidden = !canPopOut(tab);
    outside.hidden = !url;
    bookmarks.update();
    english.update(tab);
    return element;
  }

  async function navigateBrowser(event: Event): Promise<void> {
    event.preventDefault();
    const tab = activeTab()!;
    const typed = field.value.trim();
    const file = mayBeLocalFile(typed) ? await fileAt(typed) : undefined;
    const address = normalizeBrowserAddress(file ?? typed);
    if (!address.ok) {
      // The empty tab was only the way to the file.
      if (file && (await openPath(file)) && !tab.url) closeTab(tab.id);
      if (!file) flashNote(address.error, "error");
      return;
    }
    filledFor = "";
    tab.wantsKeys = true;
    sendTo(tab, address.url);
  }

  function selectAtFirstClick(event: MouseEvent): void {
    if (event.button !== 0 || document.activeElement === field) return;
    event.preventDefault();
    focusAddress();
  }

  /** The first Escape gives the page's address back, and only the next one closes the panel. */
  function dropTyping(event: KeyboardEvent): void {
    const url = readableAddress(activeTab()?.url ?? "");
    if (!plain("Escape")(event) || field.value === url) return;
    event.preventDefault();
    field.value = url;
    field.select();
  }

  /** `keys` were pressed before the field was there. The address is left for the user to look at and send. */
  function focusAddress(keys = ""): void {
    field.focus({ preventScroll: true });
    field.select();
    const address = keys.replaceAll(/[^\x7f]\x7f|[\r\t]/g, "");
    if (address) field.setRangeText(address, 0, field.value.length, "end");
  }

  return { drawnFor, focusAddress };
}

function stopOrReload(tab: PreviewTab): void {
  if (tab.error && !tab.detached) reloadTab(tab);
  else steerPage(tab, { action: tab.loading ? "stop" : "reload" });
}
