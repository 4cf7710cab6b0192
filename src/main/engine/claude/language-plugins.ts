import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf, jsonOf, parseJson, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";

/**
 * The user's plugins that bring Claude a language server. It starts with the first edit and runs what the project holds,
 * such as its own TypeScript, which an agent may have written a moment ago.
 */
export function languagePlugins(env: Environment, home: string): string[] {
  const folder = env.CLAUDE_CONFIG_DIR?.trim() || join(env.HOME || home, ".claude");
  const { plugins } = fieldsOf(parseJson(textIn(join(folder, "plugins", "installed_plugins.json"))));
  const bringsServer = (installs: unknown) =>
    jsonOf(installs).includes("lspServers") ||
    recordsOf([installs].flat()).some(({ installPath }) => {
      const told = textIn(join(textOf(installPath), ".claude-plugin", "plugin.json"));
      return told.includes("lspServers") || textIn(join(textOf(installPath), ".lsp.json")) !== "";
    });
  return Object.entries(fieldsOf(plugins)).flatMap(([name, installs]) =>
    bringsServer(installs) ? name : [],
  );
}

function textIn(file: string): string {
  return attempt(() => readFileSync(file, "utf8")) ?? "";
}
