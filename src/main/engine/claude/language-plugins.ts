import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, jsonOf, parseJson, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../../base/system.ts";

/**
 * The user's plugins that bring Claude a language server. It starts with the first edit and runs what the project holds,
 * such as its own TypeScript, which an agent may have written a moment ago.
 */
export async function languagePlugins(env: Environment, home: string): Promise<string[]> {
  const folder = env.CLAUDE_CONFIG_DIR?.trim() || join(env.HOME || home, ".claude");
  const { plugins } = fieldsOf(parseJson(await textIn(join(folder, "plugins", "installed_plugins.json"))));
  const found = await Promise.all(
    Object.entries(fieldsOf(plugins)).map(async ([name, installs]) => {
      const told = recordsOf([installs].flat()).flatMap(({ installPath }) => [
        textIn(join(textOf(installPath), ".claude-plugin", "plugin.json")),
        textIn(join(textOf(installPath), ".lsp.json")).then((servers) => servers && "lspServers"),
      ]);
      return [jsonOf(installs), ...(await Promise.all(told))].join().includes("lspServers") ? name : [];
    }),
  );
  return found.flat();
}

function textIn(file: string): Promise<string> {
  return readFile(file, "utf8").catch(() => "");
}
