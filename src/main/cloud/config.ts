/** Where the cloud service is and how the app names itself there. The environment says it, never the source. */
import type { Environment } from "../base/system.ts";

export interface CloudConfig {
  readonly env: "dev" | "prod";
  /** The key names the app and is no secret. The address is empty when no service is named. */
  readonly api: { baseUrl: string; apiKey: string };
  readonly google: { consentUrl: string; webClientId: string; callbackUrl: string; scopes: string };
  /** The page that a phone opens for remote access. */
  readonly remotePage: string;
  /** The images of tickets are shown only from this host and those under it. Empty when none is named. */
  readonly attachmentHost: string;
  /** The service is the stand-in on this computer, which prints its codes and sends no mail. */
  readonly isLocal: boolean;
}

const GOOGLE_CONSENT_URL = "https://accounts.google.com/o/oauth2/v2/auth";

/** Development has a service of its own, so both can be named at once. Google knows them as one client. */
export function cloudVariables(env: Environment) {
  const prefix = isDevelopment(env) ? "TAMSEL_DEV_" : "TAMSEL_";
  return {
    baseUrl: `${prefix}CLOUD_URL`,
    apiKey: `${prefix}CLOUD_API_KEY`,
    isLocal: `${prefix}CLOUD_IS_LOCAL`,
    remotePage: `${prefix}REMOTE_PAGE`,
    attachmentHost: `${prefix}ATTACHMENT_HOST`,
    webClientId: "TAMSEL_GOOGLE_CLIENT_ID",
    consentUrl: "TAMSEL_GOOGLE_CONSENT_URL",
  };
}

export function cloudConfig(env: Environment): CloudConfig {
  const names = cloudVariables(env);
  const read = (setting: keyof typeof names) => env[names[setting]]?.trim() ?? "";
  const baseUrl = read("baseUrl").replace(/\/+$/, "");
  return {
    env: isDevelopment(env) ? "dev" : "prod",
    api: { baseUrl, apiKey: read("apiKey") },
    google: {
      consentUrl: read("consentUrl") || GOOGLE_CONSENT_URL,
      webClientId: read("webClientId"),
      callbackUrl: `${baseUrl}/google/auth/callback`,
      scopes: "openid email profile",
    },
    remotePage: read("remotePage"),
    attachmentHost: read("attachmentHost").toLowerCase().replace(/^\.+/, ""),
    isLocal: read("isLocal") === "1",
  };
}

function isDevelopment(env: Environment): boolean {
  return env.ZP_ENV === "dev";
}
