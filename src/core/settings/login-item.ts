/** Opening at login. The system keeps that switch, and a development run never touches it. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { PageRegistry } from "../../base/page-registry.ts";
import { readJsonFile } from "../../base/whole-file.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import type { DesktopApp } from "../../platform/desktop.ts";
import { fieldsOf } from "../../rules/loose-json.ts";

type App = Pick<DesktopApp, "isPackaged" | "opensAtLogin" | "setOpensAtLogin">;

export function registerLoginItem(registry: PageRegistry, app: App): void {
  let developmentLoginItemEnabled = true;

  registry.handle(zpDash.members.getLoginItem, () => {
    try {
      return app.isPackaged ? app.opensAtLogin() : developmentLoginItemEnabled;
    } catch {
      return false;
    }
  });

  registry.handle(zpDash.members.setLoginItem, (_, on) => {
    try {
      if (app.isPackaged) app.setOpensAtLogin(Boolean(on));
      else developmentLoginItemEnabled = Boolean(on);
      return true;
    } catch {
      return false;
    }
  });
}

/** An update may move the app, and leaves a note when the system has to be told of its new place. */
export function restoreLoginItem(app: App, dataDir: string): void {
  if (!app.isPackaged) return;
  const note = join(dataDir, "pending-loginitem.json");
  const found = readJsonFile(note);
  rmSync(note, { force: true });
  if (found.state === "read" && fieldsOf(found.value).openAtLogin === true) app.setOpensAtLogin(true);
}
