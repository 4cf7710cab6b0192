/** From the click on "Update now" to the quit: download, wait for a quiet moment, hand over to the install script. */
import { join } from "node:path";
import type { Answer } from "../../../common/contract/answers.ts";
import { zpDash } from "../../../common/contract/app.ts";
import type { UpdateStage, UpdateStart, UpdateStep } from "../../../common/contract/records/app.ts";
import { errorCode } from "../../../common/rules/analytics/values.ts";
import { PlainError, sentenceOf } from "../../../common/rules/plain-error.ts";
import { codeOf } from "../../base/files/whole-file.ts";
import type { Host } from "../../base/host.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Release } from "../feed/release.ts";
import { downloadDmg, verifyImage, WrongFile } from "./download.ts";
import { installAndRelaunch, installedAppPath } from "./hand-over.ts";
import { noteLoginItem } from "./login-item-note.ts";
import { waitForAutomaticInstallWindow } from "./quiet-moment.ts";

/** Lets the dashboard paint that the app is about to restart. */
const QUIT_AFTER_MS = 600;
const STILL_OPEN_POLL_MS = 1000;

const NOT_AN_APP =
  "This copy of Tamsel runs from its source, so it can't replace itself. Get the new version the way you got this one.";

export interface Installer {
  isInstalling(): boolean;
  isDownloadComplete(): boolean;
  /** What a dashboard that has just loaded has to be told; null when no update is under way. */
  progress(): UpdateStep | null;
  showStage(stage: UpdateStage, version: string): void;
  /** Never rejects. The app is about to quit when it answers ok. */
  install(release: Release): Promise<Answer<UpdateStart>>;
}

export interface InstallerNeeds {
  /** Work that a restart would cut short. */
  isWorking(): boolean;
  /** A dictation, or words of one that are still on their way. */
  isDictating(): boolean;
}

export function createInstaller(host: Host, { isWorking, isDictating }: InstallerNeeds): Installer {
  const { analytics, clock, dataDir, desktop, env, flags, pages, quit, settings } = host;
  const { app } = desktop;
  const { members } = zpDash;
  let current: "none" | "download" | "install" = "none";
  let progress: UpdateStep | null = null;

  function showStage(stage: UpdateStage, version: string): void {
    progress = { stage, version, ...(stage === "preparing" && isWorking() && { waitsForWork: true }) };
    pages.push(members.onUpdateStage, progress);
  }

  async function install(release: Release): Promise<Answer<UpdateStart>> {
    if (current !== "none") return { ok: true, inProgress: true };
    const bundle = env.ZP_APP_PATH || (app.isPackaged && installedAppPath(app.execPath));
    if (!bundle) return fail(new PlainError(NOT_AN_APP));

    const { version } = release;
    current = "download";
    try {
      const image = await download(release);
      current = "install";
      await waitForQuiet(version);
      // Agents may have worked for hours meanwhile, with every right to this file.
      await verifyImage(image, release);
      await handOver(image, bundle, version);
      return { ok: true };
    } catch (error) {
      analytics.track("app_update_failed", {
        version_to: version,
        stage: current,
        error_code: errorCode(error),
      });
      return fail(error);
    }
  }

  async function download(release: Release): Promise<string> {
    const { version } = release;
    const startedAt = clock.now();
    analytics.track("app_update_download_started", { version_to: version, trigger: "user" });
    showStage("downloading", version);
    const onProgress = (received: number, total: number) =>
      pages.push(members.onUpdateProgress, { received, total });
    onProgress(0, 0);
    const image = await downloadDmg(release, {
      clock,
      // Never a temporary folder: the system may clear it before a cut download goes on.
      folder: env.ZP_UPDATE_DIR || join(dataDir, "updates"),
      retryMs: env.ZP_UPDATE_RETRY_MS ? Number(env.ZP_UPDATE_RETRY_MS) : undefined,
      onProgress,
    });
    analytics.track("app_update_download_completed", {
      version_to: version,
      duration_ms: clock.now() - startedAt,
    });
    showStage("ready", version);
    return image;
  }

  function waitForQuiet(version: string): Promise<void> {
    showStage("preparing", version);
    return waitForAutomaticInstallWindow({
      clock,
      isClosing: quit.isClosing,
      isBusy() {
        if (isWorking() !== (progress?.waitsForWork ?? false)) showStage("preparing", version);
        return isWorking() || isDictating();
      },
    });
  }

  async function handOver(image: string, bundle: string, version: string): Promise<void> {
    showStage("installing", version);
    pages.push(members.onUpdateInstalling, undefined);
    await noteLoginItem(app, dataDir).catch((error) => host.errors.reportError("update", error));
    settings.writeSettings({ analyticsPendingUpdate: { from: app.version, to: version } });
    analytics.track("app_update_install_started", { version_to: version });
    const takeBack = await installAndRelaunch({ image, bundle, env });
    // The user has been offered this release's notes already, so the new version doesn't show them.
    flags.writeLastSeenVersion(version);
    clock.after(QUIT_AFTER_MS, () => {
      quit.quitWithoutAsking();
      followQuit(takeBack);
    });
  }

  /** An app that stays open for chats that it could not save must not be replaced under the user's hands. */
  function followQuit(takeBack: () => void): void {
    const stop = clock.every(STILL_OPEN_POLL_MS, () => {
      if (quit.isClosing()) return;
      stop();
      takeBack();
      fail(new PlainError("Tamsel stayed open because chats could not be saved, so nothing was installed."));
    });
  }

  function fail(error: unknown) {
    host.log(`[update] failed: ${messageOf(error)}`);
    const message = whyNotInstalled(error, current);
    current = "none";
    progress = null;
    pages.push(members.onUpdateError, { message });
    return { ok: false as const, error: message };
  }

  return {
    isInstalling: () => current !== "none",
    isDownloadComplete: () => current === "install",
    progress: () => progress,
    showStage,
    install,
  };
}

function whyNotInstalled(error: unknown, step: "none" | "download" | "install"): string {
  if (error instanceof WrongFile)
    return "What was downloaded is not the version that was announced, so it was not installed. Try again later.";
  if (["ENOSPC", "EDQUOT"].includes(codeOf(error))) return "The disk is full. Free some space and try again.";
  return sentenceOf(
    error,
    step === "download"
      ? "The new version could not be downloaded. Check your connection and try again."
      : "Something stopped the update. Try again.",
  );
}
