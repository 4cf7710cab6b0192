/** Lists folders as projects without opening them. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { folderName, samePath } from "../../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { saveSpaces } from "../projects/project-store.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { bringBackDefaultFor } from "./default-project.ts";
import { newId } from "./project-rows.ts";

export function listFolder(path: string, name = ""): ProjectSpace {
  const known = state.spaces.find((space) => samePath(space.path, path));
  if (known) return known;
  const id = newId("space");
  const space = { id, path, name: name || folderName(path), branch: "main", workspaces: [], extraDirs: [] };
  state.spaces.push(space);
  saveSpaces();
  redraw.all();
  return space;
}

/**
 * Lists the folder in which a schedule has made a chat. It isn't listed if the schedule was turned on again
 * after its project was deleted.
 */
export async function listFolderOfChat(repoPath: string, chatId: string): Promise<void> {
  const isListed = () => state.spaces.some(({ path }) => samePath(path, repoPath));
  // A deleted Default comes back as the Default. Otherwise its next New agent would list the folder twice.
  if (!isListed()) await bringBackDefaultFor(repoPath);
  if (!repoPath || isListed()) return;
  const answer = await answerOf(window.zpAgent.chatList({ repoPath }));
  if (answer.ok && answer.chats.some(({ id }) => id === chatId)) listFolder(repoPath);
}
