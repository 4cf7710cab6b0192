/** What pages ask of the desktop itself: the clipboard, and links for the user's own browser. */
import { join } from "node:path";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import { zpAgent } from "../../contract/zp-agent.ts";
import { zp } from "../../contract/zp-onboarding.ts";
import { registerClipboardOperations } from "./clipboard-operations.ts";
import { openUrl } from "./open-url.ts";

export function createDesktopOperations({ desktop: { app, clipboard, shell } }: Host): Domain {
  return {
    operations(registry) {
      registerClipboardOperations(registry, { clipboard, fontFolder: join(app.resourcesPath, "fonts") });
      registry.handle(zpAgent.members.openUrl, (_sender, url) => openUrl(shell, url));
      registry.handle(zp.members.openUrl, (_sender, url) => openUrl(shell, url));
    },
  };
}
