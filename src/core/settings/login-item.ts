/** Opening at login. The system keeps that switch, and only the user's own choice changes it. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { PageRegistry } from "../../base/page-registry.ts";
import { readJsonFile } from "../../base/whole-file.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import type { DesktopApp } from "../../platform/desktop.ts";
import { fieldsOf } from "../../rules/loose-json.ts";

type App = Pick<DesktopApp, "isPackaged" | "opensAtLogin" | "setOpensAtLogin">;

export function registerLoginItem(registry: PageRegistry, app: App): void {
  registry.handle(zpDash.members.getLoginItem, () => app.opensAtLogin().catch(() => false));
  registry.handle(zpDash.members.setLoginItem, (_, on) =>
    app.setOpensAtLogin(Boolean(on)).then(
      () => true,
      () => false,
    ),
  );
}

/** An update may move the app, and leaves a note when the system has to be told of its new place. */
export async function restoreLoginItem(app: App, dataDir: string): Promise<void> {
  if (!app.isPackaged) return;
  const note = join(dataDir, "pending-loginitem.json");
  const found = readJsonFile(note);
  rmSync(note, { force: true });
  if (found.state === "read" && fieldsOf(found.value).openAtLogin === true) await app.setOpensAtLogin(true);
}
