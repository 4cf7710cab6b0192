/** Knows where turns work, and keeps new ones from starting in a folder while it is moved or deleted. */

import { existsSync } from "node:fs";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { behindLinks } from "../base/files/links.ts";
import { chatPath } from "../chats/index.ts";
import { isInside } from "../projects/index.ts";
import type { TurnParticipant } from "../turns/index.ts";

const HELD = "This project is being moved or deleted. Send the message again in a moment.";

/** Which turns must wait: those of these chats, and every one that would work in the folder. */
export interface Hold {
  chatIds: string[];
  /** A real path. Empty when no folder is about to go. */
  folder: string;
}

interface TurnPlace extends ChatAddress {
  cwd: string;
}

export type ChatsAtRest = ReturnType<typeof createChatsAtRest>;

export function createChatsAtRest(isWorking: (chatId: string) => boolean) {
  const holds = new Set<Hold>();
  /** Where each chat's latest turn ran. Background agents and jobs go on there after it. */
  const places = new Map<string, TurnPlace>();

  const participant: TurnParticipant = {
    name: "project-changes",
    begin({ address, chat }) {
      const place = { ...address, cwd: chat.cwd };
      places.set(address.chatId, place);
      const isHeld = () => [...holds].some((hold) => covers(hold, place));
      return { intercept: () => (isHeld() ? { ok: false, refused: true, error: HELD } : undefined) };
    },
    chatDeleted: ({ chatId }) => void places.delete(chatId),
  };

  /** Keeps turns from starting. Null while one works, else the function that lets them start again. */
  function hold(wanted: Hold): (() => void) | null {
    const others = [...places.values()].filter((place) => covers(wanted, place)).map(({ chatId }) => chatId);
    if ([...wanted.chatIds, ...others].some(isWorking)) return null;
    holds.add(wanted);
    return () => void holds.delete(wanted);
  }

  /**
   * Whether a chat of this folder still works where the folder was before, `former` or, on another disk, a place that
   * nobody knows. Its turn writes on there, so what the chat says here would lack the rest.
   */
  function stillWorksElsewhere(folder: string, former: string): boolean {
    return [...places.values()].some(
      (place) =>
        isWorking(place.chatId) &&
        !existsSync(place.repoPath) &&
        (covers({ chatIds: [], folder: former }, place) ||
          existsSync(chatPath({ repoPath: folder, chatId: place.chatId }))),
    );
  }

  return { participant, hold, stillWorksElsewhere };
}

function covers({ chatIds, folder }: Hold, { chatId, repoPath, cwd }: TurnPlace): boolean {
  const paths = [repoPath, cwd].flatMap((path) => [path, behindLinks(path)]);
  return chatIds.includes(chatId) || paths.some((path) => isInside(path, folder));
}
