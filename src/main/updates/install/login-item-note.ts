/** The system knows the app that opens at login by its path, and an update may bring another name. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { DesktopApp } from "../../../platform/desktop.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";

type App = Pick<DesktopApp, "isPackaged" | "opensAtLogin" | "setOpensAtLogin">;

const noteIn = (dataDir: string) => join(dataDir, "pending-loginitem.json");

/** Called right before an update. */
export async function noteLoginItem(app: App, dataDir: string): Promise<void> {
  if (app.isPackaged) writeWhole(noteIn(dataDir), JSON.stringify({ openAtLogin: await app.opensAtLogin() }));
}

/** Called at each start. After an update, it sets again whether the app opens at login. */
export async function restoreLoginItem(app: App, dataDir: string): Promise<void> {
  if (!app.isPackaged) return;
  const found = readJsonFile(noteIn(dataDir));
  rmSync(noteIn(dataDir), { force: true });
  if (found.state === "read" && fieldsOf(found.value).openAtLogin === true) await app.setOpensAtLogin(true);
}
