/** Tells of each file in a folder from which a page may be made, as soon as it is written, by whatever program. */
import { type FSWatcher, type WatchListener, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { extension, kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import type { Os } from "../../../platform/desktop.ts";
import { isInside } from "../../projects/index.ts";

/**
 * Files from which pages are made, and which no viewer knows. A server's log and its database, written at
 * each request, are not among them.
 */
const TEMPLATES =
  "ejs erb haml handlebars hbs heex j2 jinja jsp less liquid mdx mustache njk phtml pug sass slim styl svelte tmpl twig";
const SOURCE_KINDS = ["html", "markdown", "csv", "code", "image"];
/** Folders with other people's files, by the thousand. They aren't followed. */
const BULK = new Set(["node_modules", "venv", "__pycache__", "site-packages", "target", "Pods"]);
/** The system has a limit for all programs together, mostly 65,536 or more. */
const MOST_FOLDERS = 4000;

export function createSourceFolders(os: Os) {
  const open = new Map<string, { hearers: Set<() => void>; close(): void }>();

  return {
    /**
     * Calls `written` for the files in a folder, and in those below it down to `depth` levels. Returns the
     * function that ends it.
     */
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

  function listenIn(folder: string, listener: WatchListener<string>, recursive = false): boolean {
    try {
      const watcher = watch(folder, { persistent: false, recursive }, listener);
      const drop = () => {
        watchers.delete(folder);
        watcher.close();
      };
      watcher.on("error", drop);
      watchers.get(folder)?.close();
      watchers.set(folder, watcher);
      return true;
    } catch {
      // The path is gone or is no folder, or the system can't follow any more of them.
      return false;
    }
  }

  const watchFolder = (folder: string, left: number) =>
    listenIn(
      folder,
      (event, name) => {
        if (!name || isLeftOut(name)) return;
        if (isSource(name)) heard();
        else if (event === "rename" && !isWhole && left > 0) void addTree(join(folder, name), left - 1, true);
      },
      isWhole,
    );

  /**
   * Follows a folder and those below it, the nearest first. What a new folder holds already is reported at
   * once, because it was written before the folder could be followed.
   */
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

  /**
   * A build may remove the whole folder and make it anew, or one that it lies in. Only the nearest one above that is
   * there tells of that, and of its own end.
   */
  function followTop(isNew = false): void {
    void addTree(top, depth, isNew);
    let above = dirname(top);
    const hear: WatchListener<string> = (event, name) => {
      const isOnWay = name && (name === basename(above) || isInside(top, join(above, name)));
      if (event === "rename" && isOnWay) followTop(true);
    };
    while (!listenIn(above, hear) && above !== dirname(above)) above = dirname(above);
  }

  followTop();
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
