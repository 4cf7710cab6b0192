/** Opening at login. The system keeps that switch, and only the user's own choice changes it. */

import { zpDash } from "../../../common/contract/app.ts";
import type { DesktopApp } from "../../../platform/desktop.ts";
import type { PageRegistry } from "../../base/page-registry.ts";

type App = Pick<DesktopApp, "opensAtLogin" | "setOpensAtLogin">;

export function registerLoginItem(registry: PageRegistry, app: App): void {
  registry.handle(zpDash.members.getLoginItem, () => app.opensAtLogin().catch(() => false));
  registry.handle(zpDash.members.setLoginItem, (_, on) =>
    app.setOpensAtLogin(Boolean(on)).then(
      () => true,
      () => false,
    ),
  );
}
