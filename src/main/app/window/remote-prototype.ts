/**
 * A developer's window for remote access, asked for with ZP_REMOTE_PROTOTYPE=1: the dashboard at once, without sign-in,
 * onboarding or the rest of the start. Closing it ends the app.
 */

import { zpDash } from "../../../common/contract/app.ts";
import type { Host } from "../../base/host.ts";
import type { MainWindow } from "./main-window.ts";

export const wantsRemotePrototype = ({ env, desktop }: Pick<Host, "env" | "desktop">): boolean =>
  env.ZP_REMOTE_PROTOTYPE === "1" && !desktop.app.isPackaged;

/** Resolves only when the window has been closed, so that nothing of the usual start follows it. */
export async function launchRemotePrototype({ desktop, pages }: Host, mainWindow: MainWindow): Promise<void> {
  const page = mainWindow.attachPane("dashboard");
  const window = mainWindow.window()!;
  const closed = new Promise<void>((resolve) => window.onClosed(resolve));
  window.setTitle("Tamsel remote prototype");
  window.setBounds({ width: 1260, height: 860 });
  pages.pushTo(page, zpDash.members.onShowView, "agents");
  mainWindow.presentMainWindow({ userAsked: true, reason: "remote-prototype" });
  await closed;
  desktop.app.quit();
}
