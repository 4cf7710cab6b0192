/**
 * For a chosen account and a limited time, the service can ask for dictations to study: the sound and what was made of
 * it. The whole of it is switched off until the app has a way to ask the user first.
 */
import { arch, cpus, release, totalmem } from "node:os";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import { accountDiagnosticsOutbox, type Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { attempt } from "../base/thrown.ts";
import { type Cloud, statusOf } from "../cloud/index.ts";
import { createUploader, type Uploader } from "./uploader.ts";

/** Nobody has consented: there is no step that asks. */
const DICTATION_DIAGNOSTICS_RELEASE_ENABLED = false;

const FIRST_SYNC_MS = 5000;
const SYNC_MS = 60_000;
const DOWNLOAD_POLL_MS = 2000;
const UPLOAD_POLL_MS = 1000;
const OFF = { enabled: false };

export interface CampaignNeeds {
  cloud: Pick<Cloud, "auth" | "cloudFetch" | "config">;
  backend: Pick<Backend, "activity" | "backendRequest" | "onEvent" | "status">;
  /** An update of the app is being fetched or installed. */
  isUpdating(): boolean;
  /** Only tests turn it on. */
  isReleased?: boolean;
}

export function createCampaign(host: Host, needs: CampaignNeeds): Domain {
  const { account, clock, desktop, log, quit } = host;
  const { backend, cloud, isReleased = DICTATION_DIAGNOSTICS_RELEASE_ENABLED } = needs;
  let isDownloading = false;
  const uploader: Uploader = createUploader({
    clock,
    log,
    async upload(bundle, signal) {
      const { uploadBundle } = await import("./upload-bundle.ts");
      await uploadBundle({ ...cloud, deviceId: account.deviceId }, bundle, signal);
    },
    idleSeconds: () => attempt(() => desktop.power.idleSeconds()) ?? 0,
    isPipelineIdle: () =>
      backend.status.current() === "ready" && backend.activity().dictationState === "idle",
    isBlocked: () =>
      quit.isQuitting() ||
      account.isBeingDeleted() ||
      needs.isUpdating() ||
      isDownloading ||
      backend.activity().modelDownloadInProgress,
  });

  /** Each account has its own folder of bundles. Only those of the signed-in one are sent. */
  const followAccount = () =>
    uploader.setFolder(accountDiagnosticsOutbox(host.dataDir, account.currentUser()));

  function poll(): Promise<unknown> {
    followAccount();
    return uploader.tick();
  }

  async function apply(campaign: Fields): Promise<void> {
    // This comes first, because it ends the present campaign when the account has changed.
    followAccount();
    uploader.setCampaign(campaign);
    await backend.backendRequest("POST", "/api/diagnostics/config", backendConfig(campaign), 2000);
  }

  async function sync(): Promise<void> {
    try {
      await apply(isReleased ? await fetchCampaign() : OFF);
    } catch (error) {
      log(`[tamsel] diagnostic config sync deferred: ${messageOf(error)}`);
    }
  }

  /** An older service, or one that did not choose the account, knows of no campaign. */
  async function fetchCampaign(): Promise<Fields> {
    const session = await cloud.auth.getValidSession().catch(() => null);
    if (!session) return OFF;
    try {
      return await cloud.cloudFetch("GET", "/me/diagnostics/config", { token: session.accessToken });
    } catch (error) {
      if ([401, 403, 404].includes(statusOf(error))) return OFF;
      throw error;
    }
  }

  function backendConfig(campaign: Fields): Fields {
    if (!campaign.enabled)
      return { enabled: false, campaignId: null, enabledUntil: null, device: {}, application: {} };
    const { app } = desktop;
    return {
      enabled: true,
      campaignId: campaign.campaignId,
      enabledUntil: campaign.enabledUntil,
      device: {
        deviceId: account.deviceId(),
        platform: app.os,
        architecture: arch(),
        osVersion: app.osVersion() || release(),
        hardwareModel: cpus()[0]?.model ?? null,
        logicalCpuCount: cpus().length,
        totalMemoryBytes: totalmem(),
      },
      application: {
        appVersion: app.version,
        releaseEnvironment: cloud.config.env,
        shellVersion: app.shellVersion(),
      },
    };
  }

  /** Asks for a model download that another copy of the app has begun, since no event tells of it. */
  async function lookForDownload(): Promise<void> {
    if (!uploader.isActive() || backend.status.current() !== "ready") return;
    const answer = await backend
      .backendRequest("GET", "/api/model/status", undefined, 1500)
      .catch(() => null);
    isDownloading = Boolean(fieldsOf(fieldsOf(answer?.data).progress).active);
    if (isDownloading) uploader.abort();
  }

  function start(): void {
    const quietly = (work: () => Promise<unknown>) => () => void work().catch(() => {});
    backend.status.onChange((status) => {
      if (status === "ready") void sync();
    });
    // `sync` tells the backend program that no campaign runs. A timer would wake the computer for nothing.
    if (!isReleased) return;

    backend.onEvent((event) => {
      const isUse = (event.type === "state" && event.state !== "idle") || event.type === "model_progress";
      if (isUse) uploader.abort();
      else if (event.type === "diagnostic_ready") quietly(poll)();
    });
    for (const event of ["suspend", "resume", "lock-screen", "unlock-screen"] as const)
      desktop.power.on(event, uploader.abort);
    quit.cancelOnQuit(clock.every(UPLOAD_POLL_MS, quietly(poll)));
    quit.cancelOnQuit(clock.after(FIRST_SYNC_MS, sync));
    quit.cancelOnQuit(clock.every(SYNC_MS, sync));
    quit.cancelOnQuit(clock.every(DOWNLOAD_POLL_MS, quietly(lookForDownload)));
  }

  return {
    startSteps: { serve: { campaign: start } },
    quitSteps: { release: { campaign: uploader.close } },
  };
}
