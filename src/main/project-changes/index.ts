/** Moving and deleting projects, and moving chats: the changes that concern a folder and its chats at once. */

import { zpAgent } from "../../common/contract/agents.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { ChangeParts } from "./change-parts.ts";
import { createChatsAtRest } from "./chats-at-rest.ts";
import { moveChat, moveNote } from "./move-chat.ts";
import { createRenamedFolders } from "./renamed-folders.ts";

const STILL_WORKS = {
  ok: false,
  error:
    "An agent still works where this folder was before. Wait until it has finished, or stop it, then add the folder.",
} as const;

export interface ProjectChanges extends Domain {
  readonly participants: Record<"heldFolders" | "moveNote", TurnParticipant>;
  /** The user's list has changed, and now has projects in these folders. */
  projectsListed(folders: readonly string[]): Promise<void>;
}

export function createProjectChanges(
  host: Host,
  needs: Pick<ChangeParts, "projects" | "chats" | "turns" | "folderUsers">,
): ProjectChanges {
  const atRest = createChatsAtRest(needs.turns.isWorking);
  const parts: ChangeParts = { ...needs, host, atRest };
  const { members } = zpAgent;
  const { formerPath, projectsListed } = createRenamedFolders(parts);

  return {
    projectsListed,
    participants: { heldFolders: atRest.participant, moveNote: moveNote(needs) },
    operations(registry) {
      registry.handle(members.formerProjectFolder, (_, payload) => {
        const folder = textOf(payload);
        const path = formerPath(folder);
        return atRest.stillWorksElsewhere(folder, path) ? STILL_WORKS : { ok: true, path };
      });
      registry.handle(members.chatMove, (_, request) => moveChat(parts, request));
      registry.handle(members.moveProject, async (_, request) => {
        const { moveProject } = await import("./move-project.ts");
        return moveProject(parts, request);
      });
      registry.handle(
        members.deleteProject,
        async (_, request) => {
          const { deleteProject } = await import("./delete-project.ts");
          return deleteProject(parts, request);
        },
        { refused: { ok: false, error: "Delete projects from the Tamsel dashboard." } },
      );
    },
  };
}
