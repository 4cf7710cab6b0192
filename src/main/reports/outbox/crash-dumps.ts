/**
 * What the browser that draws the app leaves when one of its processes crashes. Each dump becomes one report. The folder
 * is that browser's own, so no other program's memory lies in it, and each dump has a name that no other ever gets.
 */
import { createHash } from "node:crypto";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, listOf, numberOf, parseJson } from "../../../common/rules/loose-json.ts";
import { writeWholeAside } from "../../base/files/whole-file.ts";
import { type ErrorOutbox, IMPORTS_NAME, MOST_DUMP_BYTES } from "./error-outbox.ts";
import { crashMetadata } from "./minidump.ts";

const DEEPEST = 4;
const MOST_AT_ONCE = 20;
const MOST_REMEMBERED = 200;

interface Dump {
  name: string;
  path: string;
  changedAt: number;
}

/** Returns how many reports were made. Their dumps stay where they are. */
export async function importCrashDumps(
  folder: string,
  outboxFolder: string,
  outbox: Pick<ErrorOutbox, "capture" | "settled">,
): Promise<number> {
  if (!folder) return 0;
  const registryFile = join(outboxFolder, IMPORTS_NAME);
  const registry = fieldsOf(parseJson(await readFile(registryFile, "utf8").catch(() => "")));
  const notBefore = numberOf(registry.notBefore);
  const known = listOf(registry.dumps);
  const fresh = (await dumpsIn(folder))
    .filter(({ name, changedAt }) => changedAt >= notBefore && !known.includes(name))
    .sort((one, other) => other.changedAt - one.changedAt)
    .slice(0, MOST_AT_ONCE);
  let count = 0;
  for (const { path } of fresh) {
    const content = await readFile(path).catch(() => Buffer.alloc(0));
    const about = crashMetadata(content);
    // A damaged dump stays on this computer, and so does an old one that was copied here later.
    if (!about || (about.occurredAt && Date.parse(about.occurredAt) < notBefore)) continue;
    count += 1;
    outbox.capture(
      {
        source: "shell-native",
        severity: "fatal",
        name: "NativeProcessCrash",
        message: "The browser that draws the app's window recorded the crash of one of its processes.",
        // The stack names the dump, so that no crash counts as a repeat of another.
        stack: `crashpad minidump ${createHash("sha256").update(content).digest("hex").slice(0, 16)}`,
        details: { recoveredAfterLaunch: true, executable: about.executable.split(/[\\/]/).at(-1) },
        ...(about.occurredAt && { occurredAt: about.occurredAt }),
      },
      path,
    );
  }
  await outbox.settled();
  if (fresh.length > 0) {
    const dumps = [...known, ...fresh.map(({ name }) => name)].slice(-MOST_REMEMBERED);
    await writeWholeAside(registryFile, JSON.stringify({ ...registry, dumps }));
  }
  return count;
}

async function dumpsIn(folder: string, depth = 0): Promise<Dump[]> {
  const found: Dump[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (depth < DEEPEST) found.push(...(await dumpsIn(path, depth + 1)));
    } else if (entry.name.endsWith(".dmp")) {
      const status = await stat(path).catch(() => null);
      if (status?.isFile() && status.size > 0 && status.size <= MOST_DUMP_BYTES)
        found.push({ name: entry.name, path, changedAt: status.mtimeMs });
    }
  }
  return found;
}
