/** What pages ask of the desktop itself: the clipboard, files, and links for the user's own browser. */

import { join } from "node:path";
import { zpAgent } from "../../../common/contract/agents.ts";
import { zp } from "../../../common/contract/onboarding.ts";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import type { Terminals } from "../../terminals/index.ts";
import { registerClipboardOperations } from "./clipboard-operations.ts";
import { createFinderReturnFocus } from "./finder-return-focus.ts";
import { linkQrCode } from "./link-qr.ts";
import { openUrl } from "./open-url.ts";
import { registerPathOperations } from "./path-operations.ts";

export function createDesktopOperations(
  { os, clock, home, mainWindow, desktop: { app, clipboard, shell } }: Host,
  { terminals }: { terminals: Pick<Terminals, "folderOf"> },
): Domain {
  const finder = createFinderReturnFocus({ os, clock, focusApp: () => app.focus({ steal: true }) });
  const files = {
    openPath: shell.openPath,
    reveal: (path: string) => shell.reveal(path).then(() => finder.watch(mainWindow.window())),
  };
  return {
    operations(registry) {
      registerClipboardOperations(registry, { clipboard, fontFolder: join(app.resourcesPath, "fonts") });
      registerPathOperations(registry, { home, clock, shell: files, terminalFolder: terminals.folderOf });
      registry.handle(zpAgent.members.openUrl, (_sender, url) => openUrl(shell, url));
      registry.handle(zpAgent.members.linkQr, (_sender, url) => linkQrCode(url));
      registry.handle(zp.members.openUrl, (_sender, url) => openUrl(shell, url));
    },
    quitSteps: { release: { "Finder watch": finder.stop } },
  };
}
