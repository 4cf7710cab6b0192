import { fetchAnywhere } from "../../base/network-proxy.ts";

/** An installer is fetched whole before any of it runs: the first half of a script can do harm that the whole doesn't. */
const MAX_BYTES = 8 * 1024 * 1024;
const MAX_REDIRECTS = 10;
const LOOPBACK = ["127.0.0.1", "[::1]"];

/** Rejects with a sentence. */
export async function downloadScript(address: string, signal: AbortSignal): Promise<Buffer> {
  const response = await follow(new URL(address), signal);
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.length;
    if (size > MAX_BYTES) throw new Error("The answer is too large for an installer.");
    pieces.push(piece);
  }
  const script = Buffer.concat(pieces);
  // A hotel's network answers every address with a page of its own.
  if (/^\s*(<[!h]|$)/i.test(script.toString())) throw new Error("The answer is not an installer.");
  return script;
}

/** Redirects are followed here, so that none leads away from HTTPS. */
async function follow(start: URL, signal: AbortSignal): Promise<Response> {
  const isLocal = (url: URL) => url.protocol === "http:" && LOOPBACK.includes(url.hostname);
  let url = start;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (url.protocol !== "https:" && !(isLocal(start) && isLocal(url)))
      throw new Error(`${url.origin} is not a secure address.`);
    const response = await fetchAnywhere(url, { signal, redirect: "manual" });
    if (response.status === 200) return response;
    await response.body?.cancel();
    const next = response.headers.get("location");
    if (!next) throw new Error(`The server answered ${response.status} ${response.statusText}.`);
    url = new URL(next, url);
  }
  throw new Error("There were too many redirects.");
}
