/**
 * Walks the chats that were looked at last, for as long as the modifier is held. The key is the application menu's, and
 * the main process tells of each step and of letting go.
 */
import { menu } from "../../../design/menu.ts";
import { after } from "../../../design/motion.ts";
import { onMac } from "../../../shared/platform-words.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { setActiveChat } from "../model/chats/open-chat.ts";
import { MAX_RECENT_CHATS, tabMemory } from "../model/chats/tab-memory.ts";
import { viewIsShown } from "../model/frame.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import { switchingIsBlocked } from "../model/popups.ts";
import { type ChatRow, state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import type { SwitcherList } from "./switcher-list.ts";

/** A tap that is shorter goes back one chat without the list ever showing. */
const SHOW_AFTER_MS = 160;

interface Walk {
  chats: ChatRow[];
  index: number;
  list?: SwitcherList;
  over: AbortController;
}

const switcher = ownState(() => ({
  walk: null as Walk | null,
  /** A quick tap is over before its step comes back from the main process, which then never sees the release. */
  modifierIsUp: false,
}));

export const chatSwitcher: ViewPart = {
  start() {
    for (const type of ["keydown", "keyup"] as const)
      window.addEventListener(type, followModifier, { capture: true });
    // The focus may have gone to a web page, whose keys are not seen here.
    window.addEventListener("focusin", () => Object.assign(switcher, { modifierIsUp: false }));
    window.zpDash.onChatSwitch((kind, { dir = 1, held = false }) => {
      if (kind === "step") step(dir < 0 ? -1 : 1, held);
      else end(kind === "release" ? switcher.walk?.index : undefined);
    });
  },
};

function followModifier(event: KeyboardEvent): void {
  const isReleased = event.type === "keyup" && event.key === (onMac() ? "Meta" : "Control");
  switcher.modifierIsUp = isReleased || !(event.metaKey || event.ctrlKey);
  // Once the list shows, the main process tells of the release, and in order with an Escape just before it.
  if (isReleased && switcher.walk && !switcher.walk.list) end(switcher.walk.index);
}

function step(dir: 1 | -1, held: boolean): void {
  const { walk } = switcher;
  if (walk) {
    walk.index = (walk.index + dir + walk.chats.length) % walk.chats.length;
    void show(walk);
    return;
  }
  const chats = candidates();
  // From another screen, the first step leads back to the chat that was left.
  const first = viewIsShown() && chats[0]?.id === state.activeChatId ? 1 : 0;
  if (switchingIsBlocked()) end();
  else if (first >= chats.length) {
    flashNote(chats.length > 0 ? "This is your only chat so far." : "No chats yet.");
    end();
  } else {
    const index = dir > 0 ? first : chats.length - 1;
    begin({ chats, index, over: new AbortController() });
    if (!held || switcher.modifierIsUp) end(index);
  }
}

function begin(walk: Walk): void {
  const { signal } = walk.over;
  switcher.walk = walk;
  after(SHOW_AFTER_MS, () => show(walk));
  window.addEventListener("blur", () => end(), { signal });
  // The modifier's release can be lost, and the next move of the mouse shows that it is up.
  window.addEventListener("mousemove", (event) => event.metaKey || event.ctrlKey || end(walk.index), {
    signal,
  });
}

async function show(walk: Walk): Promise<void> {
  if (switcher.walk !== walk) return;
  const { showSwitcherList } = await import("./switcher-list.ts");
  if (switcher.walk !== walk) return;
  walk.list ??= showSwitcherList(walk.chats, end);
  walk.list.mark(walk.index);
}

/** Opens the chat of that row. Without a row, nothing changes. */
function end(index?: number): void {
  const { walk } = switcher;
  switcher.walk = null;
  walk?.over.abort();
  walk?.list?.remove();
  window.zpDash.chatSwitchDone();

  const chatId = index === undefined ? undefined : walk?.chats[index]?.id;
  if (findChat(chatId)) openFromSwitcher(chatId!);
  else if (chatId) flashNote("That chat is no longer available.", "error");
}

function openFromSwitcher(chatId: string): void {
  if (!viewIsShown()) window.tamselShowScreen("agents");
  menu.close();
  void setActiveChat(chatId);
}

/** The chats looked at last, then those never looked at, so that the key works from its first press. */
function candidates(): ChatRow[] {
  const activity = (chat: ChatRow) => chat.lastAt || chat.updatedAt || 0;
  const viewed = tabMemory.recentChatIds.flatMap((chatId) => findChat(chatId) ?? []);
  const active = state.chats.toSorted((one, other) => activity(other) - activity(one));
  return [...new Set([...viewed, ...active])].slice(0, MAX_RECENT_CHATS);
}
