import { statSync } from "node:fs";
import { resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { realPath, steersIn } from "./steered-paths.ts";

/** What a yes for the whole chat covers. `words` name it on the button. */
export interface StandingRule {
  covers: string;
  words: string;
  /** The state of the files that the command names. Once one has changed, the yes was for something else. */
  files?: string;
}

/** What the user has allowed for the whole chat, kept with the agent's process. */
export class AllowedForChat {
  readonly #files = new Map<string, string | undefined>();

  add({ covers, files }: StandingRule): void {
    this.#files.set(covers, files);
  }

  has({ covers, files }: StandingRule): boolean {
    return this.#files.has(covers) && this.#files.get(covers) === files;
  }

  /** What a card that asks about this says of it. */
  cardFields(rule: StandingRule | undefined): Partial<ApprovalCard> {
    const isChanged = rule && this.#files.has(rule.covers);
    return {
      canSession: Boolean(rule),
      sessionRule: rule?.words,
      ...(isChanged && { note: "You allowed this before a file that it names was changed." }),
    };
  }
}

/**
 * The app keeps to it by itself, because a CLI's own may cover more than the button says. Undefined for what is asked
 * about each time.
 */
export function standingRule(card: ApprovalCard, cwd: string, home: string): StandingRule | undefined {
  const { canSession, kind, title, detail, diffs = [] } = card;
  if (!canSession) return undefined;
  if (kind === "command" && detail) {
    const folder = resolve(cwd, card.cwd ?? "");
    return { covers: `run ${detail} in ${folder}`, words: "this command", files: filesNamed(detail, folder) };
  }
  // Deleting and moving are edits with a title of their own.
  if (!/^(Create|Edit) /.test(title) || diffs.length === 0 || diffs.some(({ path }) => !path))
    return undefined;
  const paths = diffs.map(({ path }) => resolve(cwd, path));
  const isUsual = paths.every(
    (path) => holdsPath(realPath(cwd), realPath(path)) && !steersIn(cwd, path, home),
  );
  return isUsual ? { covers: "edit", words: "edits in this project" } : undefined;
}

function filesNamed(command: string, cwd: string): string {
  const paths = new Set<string>();
  let folder = cwd;
  let before = "";
  for (const word of wordsOf(command)) {
    const path = resolve(folder, word);
    if (before === "cd") folder = path;
    paths.add(path);
    before = word;
  }
  return [...paths].flatMap(fileState).join();
}

/** Also those of a command that is given to a shell in quotes. */
function wordsOf(command: string): string[] {
  const words = command.matchAll(/"((?:\\.|[^"\\])*)"|'([^']*)'|((?:\\.|[^\s'"`;|&<>()=])+)/g);
  return [...words].flatMap(([, double, single, bare = ""]) => {
    const quoted = double ?? single;
    if (quoted === undefined) return bare.replace(/\\(.)/g, "$1");
    return /\s/.test(quoted) ? [quoted, ...wordsOf(quoted)] : quoted;
  });
}

function fileState(path: string): string[] {
  try {
    const file = statSync(path);
    return file.isFile() ? [`${file.ino} ${file.size} ${file.ctimeMs}`] : [];
  } catch {
    return [];
  }
}
