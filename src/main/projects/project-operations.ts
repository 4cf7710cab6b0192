import { zpAgent } from "../../common/contract/agents.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { Os } from "../../platform/desktop.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import { ensureDefaultProject } from "./default-project.ts";
import { type PickerParts, pickProjectFolder } from "./folder-picker.ts";
import { prepareSession, type SessionParts } from "./prepare-session.ts";
import { initProjectGit } from "./project-git-init.ts";

type ProjectParts = SessionParts & PickerParts & { os: Os; home: string };

export function registerProjectOperations(registry: PageRegistry, parts: ProjectParts): void {
  const { members } = zpAgent;

  registry.handle(members.prepareAgent, (_, request) => prepareSession(request, parts).catch(refusalOf));
  registry.handle(members.initProjectGit, (_, { folder }) => initProjectGit(textOf(folder), parts));
  registry.handle(members.pickSpaceFolder, (_, question) =>
    pickProjectFolder(question ?? {}, parts).catch(refusalOf),
  );

  registry.handle(members.defaultProject, (_, { workspaceId }) =>
    ensureDefaultProject(parts.home, typeof workspaceId === "string" ? workspaceId : ""),
  );

  registry.handle(members.folderBranch, async (_, { folder }) => {
    const branch = await parts.git.currentBranch(textOf(folder));
    return { ok: true, branch: branch === "HEAD" ? "" : branch };
  });
}
