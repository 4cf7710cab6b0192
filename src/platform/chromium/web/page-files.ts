/**
 * Knows the files that a page of this computer was made from, so that it can follow them. A server with hot reload keeps
 * a connection to its page and tells it of changes by itself.
 */
import { isUtf8 } from "node:buffer";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { isOwnServer } from "../../own-port.ts";
import type { Session } from "../devtools.ts";
import { isAnswer } from "./answers.ts";
import type { Target } from "./store-browser.ts";

interface Loaded {
  url: string;
  request: string;
  isPage: boolean;
}

interface Content {
  text: string;
  /** The text is base 64. */
  isBytes: boolean;
}

const PARTS = /^(?:Document|Stylesheet|Script|Image)$/;
/** After this time, the server has dealt with what the page has sent. */
const SETTLE_MS = 1000;
/** A page with more files comes from a build, and isn't followed. */
const MOST_FILES = 100;
/** How much of the files the browser keeps while the page is open. */
const KEPT = { maxTotalBufferSize: 30_000_000, maxResourceBufferSize: 10_000_000 };

export type PageFiles = ReturnType<typeof followPageFiles>;

export function followPageFiles({ id, session }: Target) {
  let loaded: Loaded[] = [];
  /** The local files that the page has asked for and, of those, the ones that weren't there. */
  const asked = new Map<string, string>();
  let missing: string[] = [];
  const connections = new Set<string>();
  /** The answer to the last address. If it is empty, or a file to save, the page stays where it is. */
  let answer: Loaded | undefined;
  let isFormsAnswer = false;
  /** The page thanks for a form: most servers answer a form by redirecting to such a page. */
  let isThanks = false;
  /**
   * What the server answers for the page's address since the page has sent something. The page itself may
   * show something else.
   */
  let saidSince: Promise<Content | null> | undefined;
  let settling: NodeJS.Timeout | undefined;

  session.on("Fetch.requestPaused", (paused) => {
    const { frameId, request, redirectedRequestId } = paused;
    if (frameId !== id || isAnswer(paused)) return;
    isThanks = request.method === "GET" && Boolean(redirectedRequestId) && (isFormsAnswer || isThanks);
    isFormsAnswer = request.method !== "GET";
  });
  session.on("Network.requestWillBeSent", ({ requestId, type, request }) => {
    if (PARTS.test(type) && request.url.startsWith("file:")) asked.set(requestId, request.url);
    if (type !== "Document" && request.method !== "GET" && isOnThisComputer(request.url)) hasSent();
  });
  session.on("Network.responseReceived", ({ requestId, frameId, type, response }) => {
    const isPage = type === "Document" && frameId === id;
    if (isPage) answer = { url: response.url, request: requestId, isPage };
    else if (type === "EventSource") connections.add(requestId);
    else if (PARTS.test(type) && isOnThisComputer(response.url))
      loaded.push({ url: response.url, request: requestId, isPage });
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== id) return;
    forget();
    if (!answer || answer.request !== frame.loaderId || !isOnThisComputer(answer.url)) return;
    loaded.push(answer);
    if (isThanks) hasSent();
  });
  session.on("Network.loadingFailed", ({ requestId }) => {
    if (asked.has(requestId)) missing.push(asked.get(requestId)!);
  });
  session.on("Network.webSocketCreated", ({ requestId }) => connections.add(requestId));
  for (const end of ["webSocketClosed", "loadingFinished", "loadingFailed"])
    session.on(`Network.${end}`, ({ requestId }) => connections.delete(requestId));

  function forget(): void {
    loaded = [];
    missing = [];
    asked.clear();
    connections.clear();
    clearTimeout(settling);
    settling = saidSince = undefined;
  }

  function hasSent(): void {
    clearTimeout(settling);
    settling = setTimeout(() => {
      const page = loaded.find(({ isPage }) => isPage);
      if (page && connections.size === 0)
        saidSince = areFromOwnServers([page]).then((isOwn) =>
          isOwn ? readAgain(session, id, page.url) : null,
        );
      settling = undefined;
    }, SETTLE_MS).unref();
  }

  async function hasChanged({ url, request, isPage }: Loaded, isInUse: boolean): Promise<boolean> {
    if (isPage && settling) return false;
    const known = (isPage && saidSince) || bodyOf(session, request);
    const [old, fresh] = await Promise.all([known, readAgain(session, id, url)]);
    // Text in another encoding is bytes in one of the two and text in the other, so they can't be compared.
    if (!old || !fresh || old.isBytes !== fresh.isBytes || old.text === fresh.text) return false;
    const again = (await readAgain(session, id, url))?.text ?? "";
    // Numbers may only tell how much time has passed, which is no reason to disturb somebody.
    const isTimeless = isPage && (isInUse || saidSince !== undefined);
    const read = (text: string) => (isTimeless ? text.replaceAll(/\d+/g, "0") : text);
    return differ(read(old.text), read(fresh.text), read(again));
  }

  return {
    /** Comes before the page's first address: the browser keeps no files of a request that has begun. */
    ready: session.send("Network.enable", KEPT),
    /** Whether the page's files have changed. False too when that can't be told. */
    async haveChanged(isInUse: boolean): Promise<boolean> {
      if (connections.size > 0 || loaded.length > MOST_FILES) return false;
      if (!(await areFromOwnServers(loaded))) return false;
      if (missing.some((url) => existsSync(new URL(url)))) return true;
      return (await Promise.all(loaded.map((file) => hasChanged(file, isInUse)))).includes(true);
    },
  };
}

/**
 * Whether two copies of a file really differ. A server may write a time or a token into each copy, so
 * `again`, a second new copy, shows which differences mean nothing. A page may also be one long line, so a
 * line that differs is compared tag by tag.
 */
function differ(old: string, fresh: string, again: string, ends = ["\n", ">"]): boolean {
  const [end, ...finer] = ends;
  if (!end) return false;
  const [before, now, next] = [old.split(end), fresh.split(end), again.split(end)];
  if (now.length !== next.length) return false;
  if (before.length !== now.length) return true;
  return now.some((part, at) =>
    part === next[at] ? part !== before[at] : differ(before[at]!, part, next[at]!, finer),
  );
}

function isOnThisComputer(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol === "file:") return true;
  return (
    /^https?:$/.test(url?.protocol ?? "") && /^(?:(?:.+\.)?localhost|127\..+|\[::1\])$/.test(url!.hostname)
  );
}

async function bodyOf(session: Session, requestId: string): Promise<Content | null> {
  const answer = await session.send("Network.getResponseBody", { requestId }).catch(() => null);
  return answer && contentOf(answer.body, answer.base64Encoded);
}

/**
 * Whether the servers behind these files are the user's own. Another user of the computer may have taken the
 * port of one that has ended. They would get the page's cookies, and their page would take the place of the
 * user's.
 */
async function areFromOwnServers(files: Loaded[]): Promise<boolean> {
  const servers = new Set(files.map(({ url }) => new URL(url).origin).filter((origin) => origin !== "null"));
  return (await Promise.all([...servers].map(isOwnServer))).every(Boolean);
}

/** Reads a file once more, through the browser, which has the page's cookies. */
async function readAgain(session: Session, frameId: string, url: string): Promise<Content | null> {
  try {
    if (url.startsWith("file:")) {
      const file = await readFile(new URL(url));
      return isUtf8(file) ? contentOf(file.toString(), false) : contentOf(file.toString("base64"), true);
    }
    const options = { disableCache: true, includeCredentials: true };
    const { resource } = await session.send("Network.loadNetworkResource", { frameId, url, options });
    if (!resource.success || resource.httpStatusCode >= 400) return null;
    const handle = resource.stream;
    const pieces: Buffer[] = [];
    let isText = true;
    for (let isWhole = false; !isWhole; ) {
      const { data, base64Encoded, eof } = await session.send("IO.read", { handle });
      pieces.push(Buffer.from(data, base64Encoded ? "base64" : "utf8"));
      isText &&= !base64Encoded;
      isWhole = eof;
    }
    session.send("IO.close", { handle }).catch(() => {});
    return contentOf(Buffer.concat(pieces).toString(isText ? "utf8" : "base64"), !isText);
  } catch {
    return null;
  }
}

function contentOf(text: string, isBytes: boolean): Content {
  return { text: text.replace(/^\uFEFF/, ""), isBytes };
}
