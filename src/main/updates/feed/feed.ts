/** Where releases are announced: a small signed manifest that changes in place at each release. */
import { randomBytes } from "node:crypto";
import type { UpdateInfo } from "../../../common/contract/records/app.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Environment } from "../../base/system.ts";
import { exchange } from "../../cloud/index.ts";

const IDLE_MS = 8000;
/** A host that sends a byte now and then must not hold up every later check. */
const WHOLE_MS = 60_000;

export interface Feed {
  /** The manifest's addresses, in the order in which they are asked. */
  addresses: string[];
  publicKey: string;
}

/** Null unless both the hosts and the publisher's key are named: without the key no release could be trusted. */
export function feedFrom(env: Environment, arch: string = process.arch): Feed | null {
  const hosts = (env.TAMSEL_UPDATE_HOSTS ?? "").split(/[\s,]+/).filter(Boolean);
  const addresses = env.ZP_LATEST_URL
    ? [env.ZP_LATEST_URL]
    : hosts.map((host) => `${host.replace(/\/+$/, "")}/${manifestFileForArch(arch)}`);
  const publicKey = env.TAMSEL_UPDATE_KEY?.trim() ?? "";
  return addresses.length > 0 && publicKey ? { addresses, publicKey } : null;
}

/** The manifest's name for a processor. Installed versions know only the plain name, which stays arm64's. */
function manifestFileForArch(arch: string): string {
  return arch === "x64" ? "latest-intel.json" : "latest.json";
}

/** The account's own releases are built for one processor only. */
export const pilotFeedSupported = (arch: string = process.arch): boolean => arch === "arm64";

/** The first host with a manifest that can be trusted decides, also when it has nothing newer. Never rejects. */
export async function checkForUpdate(
  addresses: string[],
  evaluate: (manifest: unknown) => UpdateInfo,
): Promise<UpdateInfo> {
  const failures: string[] = [];
  for (const address of addresses) {
    try {
      const found = evaluate(await fetchJson(address));
      if (!found.error) return found;
      failures.push(`${address}: ${found.error}`);
    } catch (error) {
      failures.push(`${address}: ${messageOf(error)}`);
    }
  }
  return { available: false, error: failures.join("; ") || "update check failed" };
}

/** Redirects are not followed. */
async function fetchJson(address: string): Promise<unknown> {
  const { status, body } = await exchange(freshManifestUrl(address), {
    method: "GET",
    headers: { "cache-control": "no-cache, no-store, max-age=0", pragma: "no-cache" },
    idle: { ms: IDLE_MS, text: "timeout" },
    signal: AbortSignal.timeout(WHOLE_MS),
  });
  if (status !== 200) throw new Error(`HTTP ${status}`);
  try {
    return JSON.parse(body);
  } catch {
    throw new Error("bad json");
  }
}

/** Adds a random part, since an answer from a cache would lead through old releases one at a time. */
function freshManifestUrl(address: string): string {
  const url = new URL(address);
  url.searchParams.set("_zp_update_check", `${Date.now()}-${randomBytes(6).toString("hex")}`);
  return url.href;
}
