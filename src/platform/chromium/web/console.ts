import type { Session } from "../devtools.ts";

const PAUSE_MS = 1000;

/**
 * While a page is listened to, it keeps every object that it writes to its console, since somebody might ask for it.
 * Nobody does, and a page may stay open for days. So it is told to let them go.
 */
export function forgetLogged(session: Session): void {
  let isDue = false;
  session.on("Runtime.consoleAPICalled", () => {
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      isDue = false;
      session.send("Runtime.releaseObjectGroup", { objectGroup: "console" }).catch(() => {});
    }, PAUSE_MS).unref();
  });
}
