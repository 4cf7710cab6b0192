/** Behind a box that chooses files or folders: walks where the person goes and checks what they choose. */
import { access, constants, mkdir, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import {
  type DrawnChooser,
  type FromDialog,
  NAME_ENDING,
  type Place,
  type ToDialog,
} from "./dialog-messages.ts";
import { isFolder, readFolder, stepsTo, typedPath } from "./folders.ts";

export interface ChooserParts {
  picture: Pick<DrawnChooser, "chooses" | "multiple">;
  home: string;
  /** A folder, or a file that need not exist yet. */
  start: string;
  places: Promise<Place[]>;
  tell(message: ToDialog): void;
  answer(paths: string[]): void;
  mayReplace(name: string): Promise<boolean>;
}

/** What the person reads when something can't be done, by what it was. */
const TROUBLES = {
  open: { ENOENT: "There is nothing at this place.", other: "You can't open this folder." },
  create: { EEXIST: "Something here already has this name.", other: "You can't make a folder here." },
  choose: { ENOENT: "This isn't there any more.", other: "You can't open this." },
  save: { ENOENT: "There is no such folder.", other: "You can't save in this folder." },
};

export function createChooser(parts: ChooserParts): (message: FromDialog) => Promise<void> {
  const { picture, home, tell, answer } = parts;
  let folder = "";
  let lastLook = 0;

  async function show(path: string, selected = "", suggestedName?: string): Promise<void> {
    const look = ++lastLook;
    const [entries, places] = await Promise.all([readFolder(path), parts.places]);
    // The person went elsewhere while a slow disk was still thinking.
    if (look !== lastLook) return;
    folder = path;
    tell({
      kind: "folder",
      folder: { path, steps: stepsTo(path, home), places, entries, selected, suggestedName },
    });
  }

  /** The nearest folder that opens, so that a box never starts with nothing. */
  async function begin(): Promise<void> {
    const isThere = await isFolder(parts.start);
    const name = isThere ? "" : basename(parts.start);
    for (let path = folder || (isThere ? parts.start : dirname(parts.start)); ; path = dirname(path)) {
      try {
        return await show(path, name, name || undefined);
      } catch (error) {
        if (path === dirname(path)) throw error;
      }
    }
  }

  async function go(path: string): Promise<void> {
    if (!(await stat(path)).isDirectory()) return show(dirname(path), basename(path));
    // Going up, the folder one came from is where one looks next.
    return show(path, path === dirname(folder) ? basename(folder) : "");
  }

  const type = async (text: string) => go(typedPath(text, folder, home));

  async function create(name: string): Promise<void> {
    if (name !== basename(name)) return trouble("A folder's name can't be a path.");
    const path = join(folder, name);
    await mkdir(path);
    return show(path);
  }

  async function choose(paths: string[]): Promise<void> {
    const folders = await Promise.all(paths.map(async (path) => (await stat(path)).isDirectory()));
    if (paths.length > 1 && !picture.multiple) return trouble("Only one can be chosen here.");
    if (picture.chooses === "folder" && folders.includes(false)) return trouble("Choose a folder.");
    if (picture.chooses !== "file" || !folders.includes(true)) return answer(paths);
    return paths.length === 1 ? show(paths[0]!) : trouble("Choose only files.");
  }

  async function save(name: string, extensions: string[]): Promise<void> {
    const typed = typedPath(name, folder, home);
    if (await isFolder(typed)) return show(typed, "", "");
    const path = withExtension(typed, extensions);
    await access(dirname(path), constants.W_OK);
    const old = await stat(path).catch(() => null);
    if (old?.isDirectory()) return trouble("A folder already has this name.");
    if (!old || (await parts.mayReplace(basename(path)))) answer([path]);
  }

  const trouble = (text: string) => tell({ kind: "trouble", text });

  const guarded = (wish: keyof typeof TROUBLES, doing: Promise<void>) =>
    doing.catch((error: NodeJS.ErrnoException) => {
      const words: Record<string, string> = TROUBLES[wish];
      trouble(words[error.code ?? ""] ?? words.other!);
    });

  return async (message) => {
    switch (message.kind) {
      case "begin":
        return guarded("open", begin());
      case "go":
        return guarded("open", go(resolve(folder, message.to)));
      case "type":
        return guarded("open", type(message.text));
      case "create":
        return guarded("create", create(message.name));
      case "choose": {
        const paths = message.names.map((name) => resolve(folder, name));
        return guarded("choose", choose(paths.length > 0 ? paths : [folder]));
      }
      case "save":
        return guarded("save", save(message.name, message.extensions));
    }
  };
}

function withExtension(path: string, [extension = "*"]: string[]): string {
  return extension === "*" || NAME_ENDING.test(path) ? path : `${path}.${extension}`;
}
