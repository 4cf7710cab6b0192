import { basename, dirname, join } from "node:path";
import { isProgram } from "../../../platform/is-program.ts";
import { realStartOf } from "./file-start.ts";
import { managerOf } from "./version-managers.ts";

const NODE_THROUGH_ENV = /^#!\s*\S*\/env\s+(?:-S\s+)?node(?:\s+(.*))?$/;

/**
 * The node that belongs to a CLI which is a script. Left to `env`, it would get the first node on the PATH, which
 * may be built for another processor than the packages the CLI was installed with. Undefined for a CLI of another kind.
 */
export function nodeRuntimeFor(
  file: string,
  firstOnPath: () => string,
): { runtime: string; flags: string[] } | undefined {
  const { path, text } = realStartOf(file);
  const shebang = NODE_THROUGH_ENV.exec(text.split("\n")[0]!.trimEnd());
  if (!shebang) return undefined;

  const ownNodes = [join(dirname(file), "node"), ...nodeOfPrefix(dirname(path))];
  const runtime = ownNodes.find((node) => isProgram(node) && !managerOf(node)) ?? firstOnPath();
  return { runtime, flags: shebang[1]?.split(/\s+/) ?? [] };
}

/** Packages lie in `<prefix>/lib/node_modules`, and their node in `<prefix>/bin`. */
function nodeOfPrefix(folder: string): string[] {
  if (basename(folder) === "node_modules") return [join(folder, "../../bin/node")];
  return dirname(folder) === folder ? [] : nodeOfPrefix(dirname(folder));
}
