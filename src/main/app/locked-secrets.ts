/** Says that the system's secret store is locked, since agents and accounts then lack what the user has saved there. */
import type { Services } from "../base/host.ts";
import type { Notifications } from "../notifications/index.ts";

export function tellOfLockedSecrets(
  { os, secrets }: Pick<Services, "os" | "secrets">,
  { showCard }: Pick<Notifications, "showCard">,
): void {
  secrets.onRefused(() =>
    showCard({
      title: os === "darwin" ? "Your keychain is locked" : "Your keyring is locked",
      body: "Until you unlock it, agents and connectors work without the keys that you saved.",
      tone: "attention",
      action: "Try again",
      lifeMs: 0,
      onClick: () => void secrets.unlock(),
    }),
  );
}
