import type { OpenPage } from "../../../common/rules/approvals/approval-browser.ts";

/** Where an agent works, for whom a yes is remembered. */
export interface WorkPlace {
  cwd: string;
  /** Further folders that the user has added to the chat. */
  addedFolders: readonly string[];
  home: string;
  /** PowerShell reads quotes and backslashes otherwise. */
  hasPosixShell: boolean;
  /** In its browser tab, if it has one. */
  page?: OpenPage;
}
