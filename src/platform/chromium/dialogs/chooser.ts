/** Behind a box that chooses files or folders: walks where the user goes and checks what they choose. */
import { access, constants, mkdir, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { completedPath, isFolder, readFolder, stepsTo, typedPath } from "./folders.ts";
import { type DrawnChooser, type FromDialog, NAME_ENDING, type Place, type ToDialog } from "./messages.ts";

export interface ChooserParts {
  picture: Pick<DrawnChooser, "chooses" | "multiple">;
  home: string;
  /** A folder, or a file that need not exist yet. */
  start: string;
  places: Promise<Place[]>;
  post(message: ToDialog): void;
  answer(paths: string[]): void;
  confirmReplace(name: string): Promise<boolean>;
}

/** What the user reads when something can't be done, by what it was. */
const ERROR_TEXTS = {
  open: { ENOENT: "There is nothing at this place.", other: "You can't open this folder." },
  create: { EEXIST: "Something here already has this name.", other: "You can't make a folder here." },
  choose: { ENOENT: "This isn't there any more.", other: "You can't open this." },
  save: { ENOENT: "There is no such folder.", other: "You can't save in this folder." },
};

export function createChooser(parts: ChooserParts): (message: FromDialog) => Promise<void> {
  const { picture, home, post, answer } = parts;
  let folder = "";
  let lastRead = 0;

  async function show(path: string, selected = "", suggestedName?: string): Promise<void> {
    const read = ++lastRead;
    const [entries, places] = await Promise.all([readFolder(path), parts.places]);
    // The user went elsewhere while a slow disk was still being read.
    if (read !== lastRead) return;
    folder = path;
    post({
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
    if (name !== basename(name)) return showError("A folder's name can't be a path.");
    const path = join(folder, name);
    await mkdir(path);
    return show(path);
  }

  async function choose(paths: string[]): Promise<void> {
    const folders = await Promise.all(paths.map(async (path) => (await stat(path)).isDirectory()));
    if (paths.length > 1 && !picture.multiple) return showError("Only one can be chosen here.");
    if (picture.chooses === "folder" && folders.includes(false)) return showError("Choose a folder.");
    if (picture.chooses !== "file" || !folders.includes(true)) return answer(paths);
    return paths.length === 1 ? show(paths[0]!) : showError("Choose only files.");
  }

  async function save(name: string, extensions: string[]): Promise<void> {
    const typed = typedPath(name, folder, home);
    if (await isFolder(typed)) return show(typed, "", "");
    const path = withExtension(typed, extensions);
    await access(dirname(path), constants.W_OK);
    const old = await stat(path).catch(() => null);
    if (old?.isDirectory()) return showError("A folder already has this name.");
    if (!old || (await parts.confirmReplace(basename(path)))) answer([path]);
  }

  const showError = (text: string) => post({ kind: "problem", text });

  const guarded = (action: keyof typeof ERROR_TEXTS, doing: Promise<void>) =>
    doing.catch((error: NodeJS.ErrnoException) => {
      const words: Record<string, string> = ERROR_TEXTS[action];
      showError(words[error.code ?? ""] ?? words.other!);
    });

  return async (message) => {
    switch (message.kind) {
      case "begin":
        return guarded("open", begin());
      case "go":
        return guarded("open", go(resolve(folder, message.to)));
      case "type":
        return guarded("open", type(message.text));
      case "complete": {
        const { text } = message;
        return post({ kind: "completed", from: text, text: await completedPath(text, folder, home) });
      }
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
