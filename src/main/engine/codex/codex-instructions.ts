/** A project's instructions for agents. Codex itself reads none where it doesn't trust the project. */
import { join } from "node:path";
import { type Fields, listOf, textOf } from "../../../common/rules/loose-json.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import type { AgentSettings } from "../agent-options.ts";
import { isOfProject } from "../setup/project-instructions.ts";

const MAX_CHARS = 32_768;

/** The files that Codex would take, in its order: from the top of the checkout down, one of each folder. */
export function projectWords(settings: AgentSettings, config: Fields): string {
  const names = ["AGENTS.override.md", "AGENTS.md", ...listOf(config.project_doc_fallback_filenames)];
  const most = Number(config.project_doc_max_bytes ?? MAX_CHARS);
  const texts = upwardsInCheckout(settings.cwd)
    .toReversed()
    .flatMap((folder) => {
      const paths = names
        .map((name) => join(folder, textOf(name)))
        .filter((path) => isOfProject(path, settings));
      const found = paths.map((path) => [path, readSmallFile(path)?.trim()]).find(([, text]) => text);
      return found ? found.join("\n\n") : [];
    });
  return texts.join("\n\n").slice(0, most);
}
