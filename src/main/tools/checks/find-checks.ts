/** Finds a repository's own checks for a feature, by the names of files and package scripts. */
import { readFileSync, statSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { fieldsOf, parseJson } from "../../../common/rules/loose-json.ts";
import { entriesIn } from "../../base/files/folder-entries.ts";

/** Beside these, every name with a dot in front and every link is passed over. */
const SKIP = ["node_modules", "vendor", "venv", "__pycache__", "dist", "build", "coverage", "target"];
const MAX_ENTRIES = 5000;
const MAX_LEVEL = 6;
const MAX_MANIFEST_BYTES = 65_536;
const MAX_MATCHES = 20;
const MAX_SCRIPTS = 10;

const NEXT =
  "Read the matching check and the repository instructions before running it. This search matches file names and package scripts, not test contents. If nothing matches, search the tests and README directly before writing a new check.";

const CHECK_SCRIPT = /test|check|lint|verify|smoke|e2e/i;
const CHECK_FILES = [
  /\.(test|spec)\.[cm]?[jt]sx?$/i,
  /(^|\/)test_[^/]+\.py$/i,
  /_test\.py$/i,
  /(^|\/)(tests?|scripts|tools)\/(.*\/)?[^/]*(check|verify|smoke|window|test|spec)[^/]*\.([cm]?[jt]s|py|sh)$/i,
];

interface FoundCheck {
  kind: "package script" | "existing check";
  /** Relative to the folder in which the search began. */
  file: string;
  /** The script's name, and what it runs. */
  name?: string;
  command?: string;
}

export interface FoundChecks {
  cwd: string;
  /** The best first. `score` counts the words that it holds. */
  matches: (FoundCheck & { score: number })[];
  /** Further package scripts, which may run the wanted check among others. */
  scripts: FoundCheck[];
  truncated: boolean;
  next: string;
}

/** Throws a sentence for a query without words. */
export function discover(cwd: string, query: string): FoundChecks {
  const words = query.toLowerCase().match(/[a-z\d]+/g);
  if (!words) throw new Error("Say which feature to find checks for.");
  const { checks, isCut } = walk(cwd);
  const scored = checks.map((check) => {
    const text = `${check.file} ${check.name ?? ""} ${check.command ?? ""}`.toLowerCase();
    return { check, score: words.filter((word) => text.includes(word)).length };
  });
  const matches = scored
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.check.file.localeCompare(b.check.file))
    .map(({ check, score }) => ({ ...check, score }));
  const scripts = scored.flatMap(({ check, score }) =>
    score === 0 && check.kind === "package script" ? [check] : [],
  );
  return {
    cwd,
    matches: matches.slice(0, MAX_MATCHES),
    scripts: scripts.slice(0, MAX_SCRIPTS),
    truncated: isCut || matches.length > MAX_MATCHES || scripts.length > MAX_SCRIPTS,
    next: NEXT,
  };
}

/** Level by level, so that a search that is cut short has seen what lies nearest. */
function walk(root: string): { checks: FoundCheck[]; isCut: boolean } {
  const checks: FoundCheck[] = [];
  const folders = [{ path: root, level: 0 }];
  let isCut = false;
  let seen = 0;
  for (let folder = folders.shift(); folder; folder = folders.shift()) {
    for (const entry of entriesIn(folder.path).sort((a, b) => a.name.localeCompare(b.name))) {
      if (++seen > MAX_ENTRIES) return { checks, isCut: true };
      if (entry.name.startsWith(".") || SKIP.includes(entry.name) || entry.isSymbolicLink()) continue;
      const path = join(folder.path, entry.name);
      if (entry.isFile()) checks.push(...checksIn(root, path, entry.name));
      else if (!entry.isDirectory()) continue;
      else if (folder.level < MAX_LEVEL) folders.push({ path, level: folder.level + 1 });
      else isCut = true;
    }
    if (seen === MAX_ENTRIES) return { checks, isCut: isCut || folders.length > 0 };
  }
  return { checks, isCut };
}

function checksIn(root: string, path: string, name: string): FoundCheck[] {
  const file = relative(root, path);
  if (name === "package.json")
    return scriptsIn(path).map((script) => ({ kind: "package script", file, ...script }));
  const isCheck = CHECK_FILES.some((pattern) => pattern.test(file.replaceAll(sep, "/")));
  return isCheck ? [{ kind: "existing check", file }] : [];
}

/** A manifest that can't be read hides no other check. */
function scriptsIn(manifest: string): { name: string; command: string }[] {
  try {
    if (statSync(manifest).size > MAX_MANIFEST_BYTES) return [];
    const { scripts } = fieldsOf(parseJson(readFileSync(manifest, "utf8")));
    return Object.entries(fieldsOf(scripts)).flatMap(([name, command]) =>
      CHECK_SCRIPT.test(name) && typeof command === "string" ? [{ name, command }] : [],
    );
  } catch {
    return [];
  }
}
