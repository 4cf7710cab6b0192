/**
 * Some mice send Ctrl with an arrow for Back and Forward, and macOS may take those keys before any page sees them. So
 * they are taken from the whole system and handed to the dashboard, but only while it has the keyboard and needs them.
 */

import { zpDash } from "../../../../common/contract/app.ts";
import type { ChatNavigationKey, ChatNavigationPrefs } from "../../../../common/contract/records/app.ts";
import { actionFor, normalizeNavigation } from "../../../../common/rules/chats/chat-navigation.ts";
import type { Os, Page, Shortcuts, Windows } from "../../../../platform/desktop.ts";
import type { PageRegistry } from "../../../base/page-registry.ts";

const ARROWS: ChatNavigationKey[] = ["ArrowLeft", "ArrowRight"];
const PLAIN_CTRL = { kind: "key", ctrl: true, alt: false, shift: false, meta: false } as const;

export interface ArrowKeyParts {
  os: Os;
  windows: Pick<Windows, "focused" | "onFocus" | "onBlur">;
  shortcuts: Shortcuts;
  push: PageRegistry["push"];
}

interface Wishes {
  /** The bound keys open chats now. */
  enabled: boolean;
  prefs: ChatNavigationPrefs;
  isRecording: boolean;
}

export interface ArrowKeys {
  /** Takes the keys that this page needs from the system. Returns those that the system keeps. */
  follow(page: Page, wishes: Partial<Wishes>): Promise<{ unavailable: ChatNavigationKey[] }>;
}

export function createArrowKeys({ os, windows, shortcuts, push }: ArrowKeyParts): ArrowKeys {
  const held = new Set<ChatNavigationKey>();
  let owner: Page | null = null;
  let wishes: Wishes = { enabled: false, prefs: normalizeNavigation(null), isRecording: false };
  /** One after the other, since a key that is still being taken can't be given back. */
  let last: Promise<{ unavailable: ChatNavigationKey[] }> = Promise.resolve({ unavailable: [] });

  function needed(): ChatNavigationKey[] {
    if (!owner?.isFocused() || !windows.focused()?.views().includes(owner)) return [];
    const { enabled, prefs, isRecording } = wishes;
    const isBound = (code: string) => actionFor(prefs, { binding: { ...PLAIN_CTRL, code } }) !== undefined;
    return ARROWS.filter((code) => isRecording || (enabled && isBound(code)));
  }

  function refresh(): Promise<{ unavailable: ChatNavigationKey[] }> {
    last = last.then(async () => {
      const wanted = needed();
      for (const code of [...held].filter((code) => !wanted.includes(code))) giveBack(code);
      const missing = wanted.filter((code) => !held.has(code));
      for (const code of missing) if (await take(code)) held.add(code);
      return { unavailable: missing.filter((code) => !held.has(code)) };
    });
    return last;
  }

  async function take(code: ChatNavigationKey): Promise<boolean> {
    const pressed = () => {
      if (owner && needed().includes(code)) push(owner, zpDash.members.onChatNavigationKey, { code });
    };
    try {
      // Where no key can be taken from the whole system, the page gets these like any other, unless the
      // system uses them.
      return (await shortcuts.areGlobal()) && (await shortcuts.register(`Control+${code}`, pressed));
    } catch {
      return false;
    }
  }

  function giveBack(code: ChatNavigationKey): void {
    held.delete(code);
    shortcuts.unregister(`Control+${code}`);
  }

  function own(page: Page): void {
    owner = page;
    page.onFocus(refresh);
    page.onBlur(refresh);
    page.onLoadStart(() => {
      wishes = { ...wishes, enabled: false, isRecording: false };
      void refresh();
    });
  }

  if (os === "darwin") for (const listen of [windows.onFocus, windows.onBlur]) listen(refresh);

  return {
    async follow(page, { prefs = wishes.prefs, ...changes }) {
      if (os !== "darwin") return { unavailable: [] };
      if (page !== owner) own(page);
      wishes = { ...wishes, ...changes, prefs: normalizeNavigation(prefs) };
      return refresh();
    },
  };
}
