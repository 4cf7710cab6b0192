/** Answers the requests of the app's pages: their own files, and the files on disk that the main process has named. */
import { existsSync, realpathSync } from "node:fs";
import { open, readFile, realpath } from "node:fs/promises";
import { extname, resolve, sep } from "node:path";
import type { PageFiles, ProvidedBytes } from "../desktop.ts";
import { ORIGIN } from "./messages.ts";

export interface Reply {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
}

/** The window page is the host's own and empty: its script comes over the pipe. Select All must not tint its frames. */
export const WINDOW_PATH = "/~window";
const DISK_PATH = "/~disk/";
const DATA_PATH = "/~data/";
const BYTES_PATH = "/~bytes/";

const windowHtml = (
  background: string,
) => `<!doctype html><html><head><meta charset="utf-8"><title>Tamsel</title>
<meta name="theme-color" content="${background}"><link rel="icon" href="/icon.svg">
<style>html,body{margin:0;height:100%;overflow:hidden;user-select:none}body{background:${background}}iframe{position:absolute;inset:0;width:100%;height:100%;border:0}</style>
</head><body></body></html>`;

const LARGEST_PART = 4 * 1024 * 1024;

const TYPES: Record<string, string> = {
  ".avif": "image/avif",
  ".bmp": "image/bmp",
  ".css": "text/css",
  ".gif": "image/gif",
  ".html": "text/html",
  ".ico": "image/x-icon",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript",
  ".json": "application/json",
  ".m4a": "audio/mp4",
  ".map": "application/json",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".wav": "audio/wav",
  ".webm": "video/webm",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

/** A page that follows a link elsewhere has to get as far as asking for it: the host then keeps the page. */
const WINDOW_POLICY =
  "default-src 'none'; img-src 'self'; font-src 'self'; style-src 'self' 'unsafe-inline'; frame-src *; frame-ancestors 'none'";

/** Scripts only from the app; nothing it shows can frame another site or be framed by one. A page may ask for less. */
const POLICY = [
  "default-src 'self' data: blob:",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: https:",
  "media-src 'self' data: blob: https:",
  "connect-src 'self' data: blob:",
  "frame-src 'none'",
  "frame-ancestors 'self'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

export interface Origin extends PageFiles {
  answer(url: string, range?: string): Promise<Reply>;
}

export function createOrigin(pagesFolder: string): Origin {
  const allowed = new Set<string>();
  const dataScripts = new Map<string, () => string>();
  const byteSources = new Map<string, (asked: URLSearchParams) => Promise<ProvidedBytes | null>>();
  const isAllowed = (path: string) => {
    const full = resolve(path);
    return [...allowed].some(
      (entry) => full === entry || full.startsWith(entry.endsWith(sep) ? entry : entry + sep),
    );
  };

  async function fromDisk(path: string, range?: string): Promise<Reply> {
    // A link inside an allowed folder must not lead out of it.
    if (!isAllowed(path) || !isAllowed(await realpath(path))) return missing;
    // What lies on disk is shown, never run: a script or a page of the user's would act as the app itself.
    const type = TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    return part(path, /html|javascript/.test(type) ? "text/plain" : type, range);
  }

  return {
    allow(path) {
      const full = resolve(path);
      allowed.add(full);
      // The real place counts too: a folder named through a link holds files that live elsewhere.
      if (existsSync(full)) allowed.add(realpathSync(full));
      return diskAddress(full);
    },
    isAllowed,
    provideData(name, read) {
      // The export makes it a module only, which no other site can load as a script of its own.
      const script = () => `self.${name} = JSON.parse(${JSON.stringify(JSON.stringify(read()))}); export {};`;
      dataScripts.set(`${DATA_PATH}${name}.js`, script);
    },
    provideBytes(name, answer) {
      byteSources.set(BYTES_PATH + name, answer);
      return `${ORIGIN}${BYTES_PATH}${name}?`;
    },
    async answer(url, range) {
      const { pathname, searchParams } = new URL(url);
      if (pathname === WINDOW_PATH) {
        const colour = /^#[\da-f]+$/i.exec(searchParams.get("background") ?? "")?.[0] ?? "transparent";
        return reply(200, "text/html", Buffer.from(windowHtml(colour)), WINDOW_POLICY);
      }
      const dataScript = dataScripts.get(pathname);
      if (dataScript) return reply(200, "text/javascript", Buffer.from(dataScript()));
      const byteSource = byteSources.get(pathname);
      if (byteSource) return bytesReply(await byteSource(searchParams));
      try {
        const path = decodeURIComponent(pathname);
        if (path.startsWith(DISK_PATH)) return await fromDisk(path.slice(DISK_PATH.length), range);
        const full = resolve(pagesFolder, `.${path}`);
        return full.startsWith(resolve(pagesFolder) + sep) ? await file(full) : missing;
      } catch {
        return missing;
      }
    },
  };
}

function diskAddress(path: string): string {
  return ORIGIN + DISK_PATH + path.split(sep).map(encodeURIComponent).join("/");
}

async function file(path: string): Promise<Reply> {
  return reply(200, TYPES[extname(path).toLowerCase()] ?? "application/octet-stream", await readFile(path));
}

/** Players ask for sound and video in parts, and can't seek when they get all of it each time. */
async function part(path: string, type: string, range?: string): Promise<Reply> {
  const asked = /^bytes=(\d+)-(\d*)$/.exec(range ?? "");
  if (!asked) return reply(200, type, await readFile(path));
  const handle = await open(path);
  try {
    const { size } = await handle.stat();
    const from = Number(asked[1]);
    const to = Math.min(asked[2] ? Number(asked[2]) : size - 1, from + LARGEST_PART - 1, size - 1);
    if (from > to) return { ...missing, status: 416, headers: { "content-range": `bytes */${size}` } };
    const body = Buffer.alloc(to - from + 1);
    await handle.read(body, 0, body.length, from);
    const { headers } = reply(206, type, body);
    return { status: 206, headers: { ...headers, "content-range": `bytes ${from}-${to}/${size}` }, body };
  } finally {
    await handle.close();
  }
}

function reply(status: number, type: string, body: Uint8Array, policy = POLICY): Reply {
  const text = /^(text|application\/json|image\/svg)/.test(type) ? `${type}; charset=utf-8` : type;
  return {
    status,
    headers: {
      "content-type": text,
      "cache-control": "no-store",
      "referrer-policy": "no-referrer",
      "x-content-type-options": "nosniff",
      ...(type === "text/html" ? { "content-security-policy": policy } : {}),
    },
    body,
  };
}

function bytesReply(provided: ProvidedBytes | null): Reply {
  if (!provided) return missing;
  const { status, headers, body } = reply(200, "application/octet-stream", provided.bytes);
  for (const [name, fact] of Object.entries(provided.facts)) headers[`x-${name}`] = fact;
  return { status, headers, body };
}

const missing: Reply = {
  status: 404,
  headers: { "content-type": "text/plain" },
  body: Buffer.from("Not found"),
};
