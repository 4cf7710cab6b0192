import type { WindowMembers } from "../../common/contract/index.ts";
import type { PageObject } from "../../common/contract/operations.ts";
import type { KeptKeys } from "../../common/contract/records/page-store.ts";

type WindowObjects = { readonly [Name in keyof WindowMembers]: PageObject<WindowMembers[Name]> };

declare global {
  /** A page has only the objects that the contract gives it. */
  interface Window extends WindowObjects {
    /** Only in the dashboard, whose HTML loads it as a data script. */
    readonly keptKeys?: KeptKeys;
  }
}
