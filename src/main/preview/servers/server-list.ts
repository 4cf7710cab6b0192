/** The servers that a folder knows how to run: those of its launch file, or else its package's scripts. */
import { existsSync } from "node:fs";
import { isAbsolute, join, resolve } from "node:path";
import type { Answer } from "../../../common/contract/answers.ts";
import type { DevServer, DevServerList } from "../../../common/contract/records/preview.ts";
import {
  type Fields,
  fieldsOf,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import { messageOf } from "../../base/page-registry.ts";
import { isInside } from "../../projects/index.ts";

export interface DevServerEntry extends Pick<DevServer, "id" | "name" | "source" | "port"> {
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
  /** What a package's script runs. Empty for a launch file's entry. */
  line: string;
  /** Whether another port will do when `port` is taken. */
  autoPort: boolean;
}

export type ServerEntries = Answer & { servers: DevServerEntry[]; source: DevServerList["source"] };

const PACKAGE_SCRIPTS = ["dev", "start", "preview", "serve"];
const LOCK_FILES = { "pnpm-lock.yaml": "pnpm", "yarn.lock": "yarn", "bun.lockb": "bun", "bun.lock": "bun" };

export function listServers(folder: string): ServerEntries {
  if (!isAbsolute(folder)) return { ok: false, error: "Open a project first.", servers: [], source: "" };
  const launchFile = readSmallFile(join(folder, ".claude", "launch.json"));
  if (launchFile !== null) return launchEntries(launchFile.replace(/^\uFEFF/, ""), folder);
  const servers = packageEntries(folder);
  return { ok: true, servers, source: servers.length > 0 ? "package" : "" };
}

/** A broken file is reported, never passed over for the package's scripts: somebody wrote it to be used. */
function launchEntries(text: string, folder: string): ServerEntries {
  let file: unknown;
  try {
    file = parseJson(text.replace(/^[ \t]*\/\/.*$/gm, "")) ?? JSON.parse(text);
  } catch (failure) {
    const error = `Could not read .claude/launch.json: ${messageOf(failure)}`;
    return { ok: false, error, servers: [], source: "launch" };
  }
  const servers = recordsOf(fieldsOf(file).configurations)
    .map((fields) => launchEntry(fields, folder))
    .filter(({ name, command }) => name && command)
    .filter(({ name }, place, all) => all.findIndex((other) => other.name === name) === place);
  return { ok: true, servers, source: "launch" };
}

function launchEntry(fields: Fields, folder: string): DevServerEntry {
  const name = textOf(fields.name).trim();
  const port = Number(fields.port);
  const cwd = resolve(
    folder,
    textOf(fields.cwd)
      .trim()
      .replace(/\$\{workspaceFolder\}/g, () => folder),
  );
  const variables = Object.entries(fieldsOf(fields.env))
    .filter(([key, value]) => /^[a-z_]\w*$/i.test(key) && value !== null)
    .map(([key, value]) => [key, textOf(value)]);
  return {
    id: `launch:${name}`,
    name,
    source: "launch",
    command: textOf(fields.runtimeExecutable).trim(),
    args: listOf(fields.runtimeArgs).map(textOf),
    env: Object.fromEntries(variables),
    cwd: isInside(cwd, folder) ? cwd : folder,
    line: "",
    port: Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : null,
    autoPort: fields.autoPort === true,
  };
}

function packageEntries(folder: string): DevServerEntry[] {
  const scripts = fieldsOf(fieldsOf(parseJson(readSmallFile(join(folder, "package.json")) ?? "")).scripts);
  const manager = Object.entries(LOCK_FILES).find(([file]) => existsSync(join(folder, file)))?.[1] ?? "npm";
  return PACKAGE_SCRIPTS.filter(
    (script) => typeof scripts[script] === "string" && scripts[script].trim(),
  ).map((script) => ({
    id: `script:${script}`,
    name: `${manager} run ${script}`,
    source: "package",
    command: manager,
    args: ["run", script],
    env: {},
    cwd: folder,
    line: textOf(scripts[script]).trim(),
    port: null,
    autoPort: false,
  }));
}
