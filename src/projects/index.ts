export { createGit } from "./git.ts";
export { projectDir, STATE_EXCLUDES } from "./project-dir.ts";
export { isFolder, PROJECT_GONE } from "./project-folder.ts";
export { registerProjectOperations } from "./project-operations.ts";
