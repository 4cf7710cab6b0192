import type { OpenPage } from "../../../common/rules/approvals/approval-browser.ts";

/** Where an agent works. What a yes for the whole chat covers depends on it. */
export interface WorkPlace {
  cwd: string;
  /** Further folders that the user has added to the chat. */
  addedFolders: readonly string[];
  home: string;
  /** False where commands run in PowerShell, which reads quotes and backslashes in another way. */
  hasPosixShell: boolean;
  /** The page in the agent's browser tab, if it has one. */
  page?: OpenPage;
}
