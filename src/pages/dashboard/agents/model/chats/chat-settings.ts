/** A chat's settings change in the page first and in the main process after, so the next message never waits. */
import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { patchChat } from "./listed-chats.ts";

/** Longer than any read of a chat takes. */
const CHANGE_KEPT_MS = 5 * 60_000;

const changes = ownState(() => ({
  /** Recent changes are kept, so that a read which began before one can't bring the older settings back. */
  byChat: new Map<string, { at: number; values: Partial<ComposerSettings> }[]>(),
}));

export function writeChatSettings(chatId: string, values: Partial<ComposerSettings>): void {
  const at = Date.now();
  const recent = changesSince(chatId, at - CHANGE_KEPT_MS);
  changes.byChat.set(chatId, [...recent, { at, values }]);
  patchChat(chatId, values);
  redraw.composer();
}

/** A read that was asked before a change and answers after it would otherwise bring the old model back. */
export function keepNewerSettings<Chat extends ComposerSettings>(
  chatId: string,
  fresh: Chat,
  readStartedAt: number,
): Chat {
  const newer = changesSince(chatId, readStartedAt).map(({ values }) => values);
  return newer.length ? Object.assign({ ...fresh }, ...newer) : fresh;
}

function changesSince(chatId: string, time: number) {
  return (changes.byChat.get(chatId) ?? []).filter(({ at }) => at >= time);
}
