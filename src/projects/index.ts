export { sessionVariables } from "./agent-workspace.ts";
export { createGit } from "./git.ts";
export { createOwnFolders, type OwnFolders } from "./own-folders.ts";
export { projectDir, STATE_EXCLUDES } from "./project-dir.ts";
export { isFolder, PROJECT_GONE } from "./project-folder.ts";
export { registerProjectOperations } from "./project-operations.ts";
