/** Whether the backend can be used, and the notice that pages show while it comes back. */

import type { BackendStatusEvent } from "../../common/contract/records/backend.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Analytics } from "../base/analytics.ts";
import type { ErrorReports } from "../base/error-reports.ts";

export const RESTARTING = "Restarting the speech engine...";

export type BackendStatusName = "starting" | "ready" | "error";

export interface BackendStatus {
  current(): BackendStatusName;
  set(status: BackendStatusName): void;
  /** The first notice of an incident stays until the backend is ready. */
  showRecovering(reason: string, message?: string): void;
  /** The status as one event, for a page that has just loaded. */
  snapshot(): BackendStatusEvent;
  /** Heard after the pages were told. */
  readonly onChange: Listen<[status: BackendStatusName]>;
}

export interface BackendStatusParts {
  analytics: Analytics;
  errors: Pick<ErrorReports, "breadcrumb">;
  broadcast(event: BackendStatusEvent): void;
}

export function createBackendStatus({ analytics, errors, broadcast }: BackendStatusParts): BackendStatus {
  const changed = new Signal<[BackendStatusName]>();
  let status: BackendStatusName = "starting";
  let notice: string | null = null;

  return {
    current: () => status,

    set(next) {
      const endsRecovery = next === "ready" && notice !== null;
      const isChange = next !== status;
      status = next;
      if (endsRecovery) {
        notice = null;
        analytics.track("app_recovery_completed", { component: "local_backend", stage: "start" });
      }
      if (next === "ready" && (isChange || endsRecovery)) broadcast({ type: "backend_ready" });
      if (!isChange) return;
      errors.breadcrumb("backend_status", { status });
      if (next === "error") broadcast({ type: "backend_offline" });
      changed.emit(next);
    },

    showRecovering(reason, message = RESTARTING) {
      if (notice !== null) return;
      notice = message;
      errors.breadcrumb("backend_recovering", { reason });
      broadcast({ type: "backend_recovering", message });
    },

    snapshot() {
      if (status === "ready") return { type: "backend_ready" };
      if (notice !== null) return { type: "backend_recovering", message: notice };
      if (status === "error") return { type: "backend_offline" };
      return { type: "backend_starting", message: "Starting the speech engine..." };
    },

    onChange: changed.listen,
  };
}
