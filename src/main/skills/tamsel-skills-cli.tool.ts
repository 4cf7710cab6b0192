import { dirname } from "node:path";
import { upwardsInCheckout } from "../base/files/folders-above.ts";
import { userHome } from "../base/tool-scripts.ts";
import { buildCatalog } from "./merge.ts";
import { findSkills } from "./skill-folders.ts";
import { runSkillsCommand } from "./skills-command.ts";

function readCatalog() {
  const repoPath = process.env.TAMSEL_MEMORY_REPO || upwardsInCheckout(process.cwd()).at(-1)!;
  return buildCatalog(
    findSkills({ home: userHome(), repoPath, resourcesPath: dirname(import.meta.dirname) }),
  );
}

try {
  const { ok, text } = runSkillsCommand(process.argv.slice(2), readCatalog);
  (ok ? console.log : console.error)("%s", text);
  process.exitCode = ok ? 0 : 1;
} catch (error) {
  console.error(`tamsel-skills failed: ${error instanceof Error ? error.message : error}`);
  process.exitCode = 1;
}
