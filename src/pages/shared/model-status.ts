/** What the backend says of its speech model, and how that reads to a user. */
import { fieldsOf, numberOf, textOf } from "../../common/rules/loose-json.ts";

export interface ModelStatus {
  isReady: boolean;
  /** The backend has stopped waiting for the model and dictates with its other engine. */
  isFallback: boolean;
  isDownloading: boolean;
  hasFailed: boolean;
  percent: number;
  /** 0 when the status names none, as it does once the model is ready. */
  totalMb: number;
  gpu: boolean;
  modelName: string;
}

export function readModelStatus(data: unknown): ModelStatus {
  const status = fieldsOf(data);
  const progress = fieldsOf(status.progress);
  const isFallback = Boolean(fieldsOf(status.speechEngine).fallback);
  const isReady = status.ready === true && !isFallback;
  const isDownloading = progress.active === true;
  const percentAtRest = status.onboardingPresent === true ? 99 : 0;
  const language = speechLanguageName(textOf(fieldsOf(status.appleSpeech).locale));
  return {
    isReady,
    isFallback,
    isDownloading,
    hasFailed: Boolean(progress.error),
    percent: isReady ? 100 : isDownloading ? numberOf(progress.pct) : percentAtRest,
    totalMb: numberOf(progress.totalMb),
    gpu: Boolean(status.gpu),
    modelName: language ? `Apple's speech model for ${language}` : "Apple's speech model",
  };
}

export function statusLine(status: ModelStatus): string {
  if (status.isReady) return `${status.modelName} is ready`;
  if (status.isFallback) {
    return status.isDownloading
      ? "Retrying the download in the background…"
      : "Couldn't finish the download. Try again, or continue and finish it later on the Dictation page.";
  }
  return status.hasFailed ? "Connection lost. Retrying…" : `Downloading ${status.modelName}`;
}

/** "en_US" and "en-US" are both "English". Empty for a tag that names no known language. */
function speechLanguageName(locale: string): string {
  const code = /^[a-z]{2,3}(?=$|[-_])/i.exec(locale)?.[0];
  return (code && new Intl.DisplayNames("en", { type: "language", fallback: "none" }).of(code)) || "";
}
