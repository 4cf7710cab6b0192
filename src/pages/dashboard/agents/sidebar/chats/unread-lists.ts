import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { busy } from "../../../../design/busy.ts";
import { chatLists, retryChats, unreadProjects } from "../../model/chats/chat-list-loading.ts";
import type { Notice } from "../list/nav-list.ts";

/** Names those of the projects whose chats can't be read, as when their disk is away. */
export function unreadNotice(isShown: (space: ProjectSpace) => boolean): Notice | null {
  const failed = unreadProjects().filter(isShown);
  if (failed.length === 0) return null;
  const reasons = new Set(failed.map(({ id }) => chatLists.errors.get(id)));
  return {
    text: [`Could not refresh ${failed.map((space) => space.name).join(", ")}.`, ...reasons].join(" ").trim(),
    action: { label: "Retry", run: (button) => busy(button, retryChats) },
  };
}
