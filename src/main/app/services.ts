import { sanitizeString } from "../../common/rules/reports/scrubbing.ts";
import { trackAppPages } from "../base/app-pages.ts";
import type { Clock } from "../base/clock.ts";
import { createErrorReports, type OwnErrorReports, reporterInLog } from "../base/error-reports.ts";
import { createFlagFiles } from "../base/flag-files.ts";
import type { Services } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { createRunApart } from "../base/programs/run-apart.ts";
import type { Log } from "../base/reporting.ts";
import { createSecretStore } from "../base/secret-store.ts";
import { createSettingsStore } from "../base/settings-store.ts";
import { systemVault } from "../base/system-vault.ts";
import type { Launch } from "./launch.ts";

export function createServices(
  { os, env, home, dataDir, logDir, log: write, desktop }: Launch,
  { clock, registry }: { clock: Clock; registry: PageRegistry },
): Services & { errors: OwnErrorReports } {
  const places = { home, app: desktop.app.resourcesPath };
  // Messages of the system and of agents' programs name folders and files. Those names are the user's, and
  // are taken out.
  const log: Log = (line) => write(sanitizeString(line, places));
  const errors = createErrorReports(reporterInLog(log));
  const { reportError } = errors;
  return {
    os,
    env,
    home,
    dataDir,
    logDir,
    isQuietLaunch: env.TAMSEL_QUIET_LAUNCH === "1",
    clock,
    log,
    run: createRunApart(os),
    errors,
    settings: createSettingsStore(dataDir, reportError),
    flags: createFlagFiles({ dataDir, clock, reportError }),
    secrets: createSecretStore({ folder: dataDir, vault: systemVault(os, env), clock, report: reportError }),
    desktop,
    pages: trackAppPages(desktop.app, registry),
  };
}
