import type { ApprovalLevel } from "../../common/contract/records/clis.ts";

/** What an agent may do. */
export interface Access {
  /** Only an explicit false turns it off. */
  fullPermissions?: boolean;
  /**
   * Leaves out the project's own settings: the user hasn't allowed what they start. Below full access they
   * are left out in any case.
   */
  withoutProject?: boolean;
  /** Counts only below full access, and never in a lean or read-only run. */
  approval?: ApprovalLevel | "";
  mode?: string;
}
