/** Says that the system's secret store is locked, since agents and accounts then lack what the user has saved there. */
import type { Services } from "../base/host.ts";
import type { Notifications } from "../notifications/index.ts";

export function tellOfLockedSecrets(
  { os, secrets }: Pick<Services, "os"> & { secrets: Pick<Services["secrets"], "onRefused" | "unlock"> },
  { showCard }: Pick<Notifications, "showCard">,
): void {
  const tell = () =>
    showCard({
      title: os === "darwin" ? "Your keychain is locked" : "Your keyring is locked",
      // A card has one line for this.
      body: "Saved keys can't be read.",
      tone: "attention",
      action: "Try again",
      lifeMs: 0,
      async onClick() {
        // The store tells of its refusal only once.
        if (!(await secrets.unlock())) tell();
      },
    });

  secrets.onRefused(tell);
}
