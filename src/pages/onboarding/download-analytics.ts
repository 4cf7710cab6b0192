import type { ModelStatus } from "../shared/model-status.ts";
import { track } from "./step-analytics.ts";

export interface DownloadAnalytics {
  /** Each attempt's start and failure are counted once, however many statuses tell of them. */
  hear(status: ModelStatus): void;
  retried(): void;
}

export function createDownloadAnalytics(): DownloadAnalytics {
  const count = (event: "started" | "completed" | "failed" | "retried", props: object) =>
    track(`model_download_${event}`, { model_role: "speech", ...props });
  const startedAt = Date.now();
  let attempts = 0;
  let wasDownloading = false;
  let hasFailed = false;
  let totalMb = 0;

  return {
    hear(status) {
      totalMb = status.totalMb || totalMb;
      if (status.isDownloading && !wasDownloading) {
        hasFailed = false;
        count("started", { cached: false, attempt_count: ++attempts });
      }
      wasDownloading = status.isDownloading;
      if (status.hasFailed && !hasFailed) {
        hasFailed = true;
        count("failed", { stage: "download", error_code: "network", attempt_count: attempts });
      }
      if (!status.isReady) return;
      count("completed", {
        cached: attempts === 0,
        sizeMB: Math.round(totalMb),
        durationSec: Math.round((Date.now() - startedAt) / 1000),
        gpu: status.gpu,
      });
    },
    retried: () => count("retried", { attempt_count: attempts + 1, entry_point: "onboarding" }),
  };
}
