import { closeSync, openSync, readSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isProgram } from "../../../platform/is-program.ts";
import { attempt } from "../../base/thrown.ts";
import { resolveExecutable } from "./posix-path.ts";

const SHEBANG_BYTES = 256;
const NODE_THROUGH_ENV = /^#!\s*\S*\/env\s+(?:-S\s+)?node(?:\s+(.*))?$/;

/**
 * The node that belongs to a CLI which is a script. Left to `env`, it would get the first node on the PATH, which
 * may be built for another processor than the packages the CLI was installed with.
 */
export function nodeRuntimeFor(file: string, pathValue: string): { runtime: string; flags: string[] } | null {
  const realFile = attempt(() => realpathSync(file)) ?? file;
  const shebang = NODE_THROUGH_ENV.exec(firstLineOf(realFile));
  if (!shebang) return null;

  const ownNodes = [join(dirname(file), "node"), ...nodeOfPrefix(dirname(realFile))];
  const runtime = ownNodes.find(isProgram) ?? resolveExecutable("node", pathValue);
  return runtime ? { runtime, flags: shebang[1]?.split(/\s+/) ?? [] } : null;
}

/** Packages lie in `<prefix>/lib/node_modules`, and their node in `<prefix>/bin`. */
function nodeOfPrefix(folder: string): string[] {
  if (basename(folder) === "node_modules") return [join(folder, "../../bin/node")];
  return dirname(folder) === folder ? [] : nodeOfPrefix(dirname(folder));
}

function firstLineOf(file: string): string {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(file, "r");
    const start = Buffer.alloc(SHEBANG_BYTES);
    const [line = ""] = start.toString("utf8", 0, readSync(descriptor, start)).split("\n");
    return line.trimEnd();
  } catch {
    return "";
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}
