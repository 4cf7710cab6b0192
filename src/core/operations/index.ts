/** What pages ask of the desktop itself: the clipboard, files, and links for the user's own browser. */
import { join } from "node:path";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import { zpAgent } from "../../contract/zp-agent.ts";
import { zp } from "../../contract/zp-onboarding.ts";
import type { Terminals } from "../../terminals/index.ts";
import { registerClipboardOperations } from "./clipboard-operations.ts";
import { openUrl } from "./open-url.ts";
import { registerPathOperations } from "./path-operations.ts";

/**
 * Nothing is registered until the caller passes a registry to `operations`. From the terminals it
 * needs just the folder lookup, which keeps it independent of the rest of that part.
 */
export function createDesktopOperations(
  { home, desktop: { app, clipboard, shell } }: Host,
  { terminals }: { terminals: Pick<Terminals, "folderOf"> },
): Domain {
  return {
    operations(registry) {
      registerClipboardOperations(registry, { clipboard, fontFolder: join(app.resourcesPath, "fonts") });
      // `folderOf` is passed without its object, so it must not depend on `this`.
      registerPathOperations(registry, { home, shell, terminalFolder: terminals.folderOf });
      registry.handle(zpAgent.members.openUrl, (_sender, url) => openUrl(shell, url));
      // Two contracts offer the same request; both go through one `openUrl`, so a change there
      // applies to both.
      registry.handle(zp.members.openUrl, (_sender, url) => openUrl(shell, url));
    },
  };
}
