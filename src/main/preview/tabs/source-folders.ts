/** Tells of each file in a folder from which a page may be made, as soon as it is written, by whatever program. */
import { type FSWatcher, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { extension, kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import type { Os } from "../../../platform/desktop.ts";

/** Beside what the viewers know. A server's log and its database, written at each request, are not among them. */
const TEMPLATES =
  "ejs erb haml handlebars hbs heex j2 jinja jsp less liquid mdx mustache njk phtml pug sass slim styl svelte tmpl twig";
const SOURCE_KINDS = ["html", "markdown", "csv", "code", "image"];
/** What others have written, by the thousand. */
const BULK = new Set(["node_modules", "venv", "__pycache__", "site-packages", "target", "Pods"]);
/** The system has a limit for all programs together, mostly 65,536 or more. */
const MOST_FOLDERS = 4000;

export function createSourceFolders(os: Os) {
  const open = new Map<string, { hearers: Set<() => void>; close(): void }>();

  return {
    /** With the folders below, so many levels deep. Returns the function that ends it. */
    follow(folder: string, written: () => void, depth = Number.POSITIVE_INFINITY): () => void {
      const key = `${depth} ${folder}`;
      const hearers = open.get(key)?.hearers ?? new Set();
      if (!open.has(key)) {
        const heard = () => {
          for (const hearer of hearers) hearer();
        };
        open.set(key, { hearers, close: watchTree(folder, { os, depth, heard }) });
      }
      hearers.add(written);
      return () => {
        hearers.delete(written);
        if (hearers.size > 0) return;
        open.get(key)?.close();
        open.delete(key);
      };
    },
  };
}

interface TreeWatch {
  os: Os;
  depth: number;
  heard(): void;
}

/** On Linux each folder has a watch of its own. Node could do that too, but would halt the app while it reads them all. */
function watchTree(top: string, { os, depth, heard }: TreeWatch): () => void {
  const watchers = new Map<string, FSWatcher>();
  const isWhole = os !== "linux" && depth > 0;
  let isOver = false;

  function watchFolder(folder: string, left: number): boolean {
    try {
      const watcher = watch(folder, { persistent: false, recursive: isWhole }, (event, name) => {
        if (!name || isLeftOut(name)) return;
        if (isSource(name)) heard();
        else if (event === "rename" && !isWhole && left > 0) void addTree(join(folder, name), left - 1, true);
      });
      const drop = () => {
        watchers.delete(folder);
        watcher.close();
      };
      watcher.on("error", drop);
      watchers.get(folder)?.close();
      watchers.set(folder, watcher);
      return true;
    } catch {
      // It is gone, no folder, or more than the system can follow.
      return false;
    }
  }

  /** The nearest folders first. What a new folder holds by now was written before anybody could hear of it. */
  async function addTree(root: string, levels: number, isNew = false): Promise<void> {
    const queue: [folder: string, left: number][] = [[root, levels]];
    for (const [folder, left] of queue) {
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
      if (isOver || watchers.size >= MOST_FOLDERS) return;
      if (!entries || !watchFolder(folder, left)) continue;
      if (isNew && entries.some((entry) => entry.isFile() && isSource(entry.name))) heard();
      if (left <= 0 || isWhole) continue;
      for (const entry of entries)
        if (entry.isDirectory() && !isLeftOut(entry.name)) queue.push([join(folder, entry.name), left - 1]);
    }
  }

  void addTree(top, depth);
  return () => {
    isOver = true;
    for (const watcher of watchers.values()) watcher.close();
    watchers.clear();
  };
}

function isLeftOut(path: string): boolean {
  return path.split(/[/\\]/).some((name) => name.startsWith(".") || BULK.has(name));
}

function isSource(path: string): boolean {
  return SOURCE_KINDS.includes(kindForPath(path)) || TEMPLATES.split(" ").includes(extension(path));
}
