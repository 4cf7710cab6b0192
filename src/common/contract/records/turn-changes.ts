/** What the agents' turns changed on disk. */

export type FileStatus = "added" | "modified" | "deleted";

/** Git compared the folder before and after the turn, or the agent reported its edits. */
export type TurnChangesSource = "git" | "edits";

export interface ChangedFile {
  path: string;
  status: FileStatus;
  added: number;
  removed: number;
  /** Only on a binary file. */
  binary?: true;
}

/** What one turn changed on disk, in names and counts. Kept on the turn's closing message. */
export interface TurnChangesSummary {
  source: TurnChangesSource;
  /** There is a repository, and git refused to work in it. */
  refused?: true;
  /** Absent on summaries from before files were limited to the answer's own edits. */
  ownership?: "answer";
  added: number;
  removed: number;
  /** The first 100 only; `count` says how many the turn changed. */
  files: ChangedFile[];
  count: number;
}

export interface RecordedFile {
  path: string;
  /** The top folder of the file's repository, and its path in there; both empty where git was not asked. */
  root: string;
  rel: string;
  status: FileStatus;
  binary: boolean;
  added: number;
  removed: number;
  /** SHA-1 of the file as the turn left it; empty when it was not taken. */
  hash: string;
  lines: number;
  /** The diff from its first hunk header on. */
  diff: string;
  /** The diff was too long to keep. */
  cut?: true;
  /** The diff is made of the excerpts the agent reported. */
  partial?: true;
}

/** What one turn changed on disk, with the diffs. A file of its own beside the chat. */
export interface TurnChangesRecord {
  v: 1;
  source: TurnChangesSource;
  /** The folder the turn ran in; relative paths are taken from it. */
  folder: string;
  /** Where the project folder was then, as the app and as Git wrote its path. It may have moved since. */
  projectAt?: string[];
  files: RecordedFile[];
}
