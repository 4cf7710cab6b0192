/** Where an agent works, for whom a yes is remembered. */
export interface WorkPlace {
  cwd: string;
  /** Further folders that the user has added to the chat. */
  addedFolders: readonly string[];
  home: string;
  /** PowerShell reads quotes and backslashes otherwise. */
  hasPosixShell: boolean;
  /** Git's looks, beside a part of the line that acts, start nothing and show nothing from elsewhere. */
  trustsLooks: boolean;
  /** Stands for what repositories have git start in the line that is asked about. Null when nobody can tell. */
  programsAround: string | null;
}
