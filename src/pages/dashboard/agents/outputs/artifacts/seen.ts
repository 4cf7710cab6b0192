/** Which version of each artifact the user has seen, for the dot on the Artifacts button. */
import type { ChatAddress } from "../../../../../common/contract/records/chat.ts";
import type { ArtifactItem } from "../../../../../common/contract/records/outputs.ts";
import { fieldsOf, listOf, parseJson, textOf } from "../../../../../common/rules/loose-json.ts";
import { readStoredJson, writeStored, writeStoredJson } from "../../../../shared/page-store.ts";
import { markUnseenArtifacts } from "../../model/artifact-marks.ts";
import { findChat } from "../../model/chats/listed-chats.ts";

const SEEN_PREFIX = "tamsel-artifacts-seen:";

export function recordArtifactContents(
  { repoPath, chatId }: ChatAddress,
  items: ArtifactItem[],
  isVisible: boolean,
): void {
  const key = SEEN_PREFIX + JSON.stringify([repoPath, chatId]);
  const seen = fieldsOf(readStoredJson(key));
  const fresh = items
    .map((item) => [item.id, versionOf(item)] as const)
    .filter(([id, version]) => seen[id] !== version);
  if (isVisible && fresh.length > 0) {
    forgetSeen((project, other) => project === repoPath && other !== chatId && !findChat(other));
    writeStoredJson(key, { ...seen, ...Object.fromEntries(fresh) });
  }
  markUnseenArtifacts(chatId, fresh.length > 0 && !isVisible);
}

export function forgetSeen(isGone: (repoPath: string, chatId: string) => boolean): void {
  for (const key of Object.keys(localStorage).filter((name) => name.startsWith(SEEN_PREFIX))) {
    const [repoPath, chatId] = listOf(parseJson(key.slice(SEEN_PREFIX.length)));
    if (isGone(textOf(repoPath), textOf(chatId))) writeStored(key, null);
  }
}

/** A short hash, because a few whole answers would fill the page's store. */
export function versionOf(
  item: Pick<ArtifactItem, "at" | "name" | "type"> & { size?: number; source?: string },
): string {
  const text = JSON.stringify([item.at, item.size, item.name, item.source, item.type]);
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(36);
}
