import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../system.ts";
import { codexHome } from "./session-logs.ts";

/** The settings that Codex keeps for a login. Undefined when they can't be read. */
export async function readCodexConfig(env: Environment, home: string): Promise<Fields | undefined> {
  const { parse } = await import("smol-toml");
  try {
    return parse(readFileSync(join(codexHome(env, home), "config.toml"), "utf8"));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? {} : undefined;
  }
}
