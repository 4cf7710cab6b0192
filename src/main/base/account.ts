import type { AccountUser } from "../../common/contract/records/app.ts";
import type { Listen } from "../../platform/desktop.ts";

/** What an admin has turned on for an account. Only an outright true counts. */
export type AccountFeatures = Readonly<Record<string, unknown>>;

/** What the domains need to know of the user's account. The cloud client answers it. */
export interface Account {
  /** Whose session is stored, valid or not. */
  currentUser(): AccountUser | null;
  /** Being offline signs nobody out. The launch window waits for this answer, so it should not wait for the network. */
  isSignedIn(): Promise<boolean>;
  /** Sends this computer's counts. False when nobody is signed in, or the cloud has refused the sign-in for good. */
  syncUsage(): Promise<boolean>;
  features(): AccountFeatures | null;
  readonly onFeaturesChanged: Listen<[]>;
  /** While true, the backend program stays stopped. */
  isBeingDeleted(): boolean;
  deviceId(): string;
}
