/** What a typed or linked address becomes, and where a page may go or open a window. */
import type { Answer } from "../../contract/answers.ts";
import { mayNameFile } from "../answers/file-names.ts";
import { textOf } from "../loose-json.ts";
import { isWebUrl, parseUrl } from "../url.ts";
import { kindForPath } from "./file-kinds.ts";

export type AddressCheck = Answer<{ url: string }>;

const SEARCH_HOST = "www.google.com";
const LOOPBACK = /^(?:(?:.+\.)?localhost|::1|0\.0\.0\.0|127(?:\.\d{1,3}){3})$/i;
const BRACKETED = /^\[([\da-f:]+)\](?::\d+)?$/i;
/** A page that opens windows in a loop must not cover the screen. */
const MAX_POPUP_WINDOWS = 2;

export function normalizeBrowserAddress(value: unknown): AddressCheck {
  const typed = textOf(value).trim().toWellFormed();
  if (!typed) return { ok: false, error: "Enter an address or search." };
  const text = asFileAddress(typed);
  if (/^file:/i.test(text)) return checkLocalPage(text);

  const hasOtherScheme = /^[a-z][a-z\d+.-]*:/i.test(text) && !/^https?:/i.test(text);
  if (hasOtherScheme && !/^[^\s/:]+:\d+(?:[/?#]|$)/.test(text))
    return { ok: false, error: "Enter a web address or a local HTML page." };
  const isWhole = /^https?:\/\//i.test(text);
  if (!isWhole && isRelativePath(text)) return { ok: false, error: `No file at ${text}` };
  const url = parseUrl(isWhole ? text : withSchemeOrAsSearch(text));
  return url ? { ok: true, url: url.href } : { ok: false, error: "That address is not valid." };
}

/** Whether a server on this computer has the page. */
export function isLocalServer(address: string): boolean {
  const url = parseUrl(address);
  return isWebUrl(url) && LOOPBACK.test(url.host.replace(/:\d+$/, "").replace(/^\[|\]$/g, ""));
}

/**
 * The address as one reads it: letters of every script, which a browser reports as "%D0%A5". Sent again, it leads to the
 * same page, so signs that mean something in an address stay as they are.
 */
export function readableAddress(url: string): string {
  return url.replace(/(?:%[89a-f][\da-f])+/gi, (written) => {
    const text = decoded(written);
    return text && /^[\p{L}\p{M}\p{N}]+$/u.test(text) ? text : written;
  });
}

/** Whether a file on this computer should be looked for first. */
export function mayBeLocalFile(typed: string): boolean {
  if (/^[a-z][a-z\d+.-]+:/i.test(typed)) return false;
  if (asFileAddress(typed) !== typed || isRelativePath(typed)) return true;
  // With any other ending, only the disk can tell whether the name is a file's or a site's.
  return kindForPath(typed) !== "unsupported" || mayNameFile(typed);
}

/** Whether a text is a relative path, which must not be sent to a search engine. */
function isRelativePath(text: string): boolean {
  const [first = "", ...rest] = text.split("/");
  if (/^(?:~|\.\.?)$/.test(first)) return rest.length > 0;
  return rest.length > 0 && !isHost(first) && mayNameFile(text);
}

/** The address of a local page whose folder may have moved. Any other stays as it is. */
export function movedAddress(address: string, moved: (path: string) => string): string {
  const url = parseUrl(address);
  const path = url?.protocol === "file:" && decoded(url.pathname.replace(/^\/(?=[a-z]:)/i, ""));
  if (!path || moved(path) === path) return address;
  return asFileAddress(moved(path)) + (/[?#].*/s.exec(address)?.[0] ?? "");
}

/** A page of the web can't send its tab into the file system. */
export function canNavigateBrowser(url: string, currentUrl: string): boolean {
  if (url === "about:blank") return true;
  const checked = normalizeBrowserAddress(url);
  return checked.ok && (!checked.url.startsWith("file:") || currentUrl.startsWith("file:"));
}

export interface PopupRequest {
  url: string;
  currentUrl: string;
  /** The page asked for a window of some size, as a sign-in does. */
  sized: boolean;
  /** The user is looking at the page that asks. */
  shown: boolean;
  openPopups: number;
}

/**
 * Where a page opens that another page asks for. A sign-in hands its result to the page that opened it, and
 * only a window has that link.
 */
export function popupTarget(request: PopupRequest): "window" | "tab" | "none" {
  const { url, currentUrl, sized, shown, openPopups } = request;
  if (!canNavigateBrowser(url, currentUrl)) return "none";
  if (sized && shown && openPopups < MAX_POPUP_WINDOWS) return "window";
  return normalizeBrowserAddress(url).ok ? "tab" : "none";
}

/** The part of an address by which the user can know the page. The page itself chooses the rest. */
export function siteOf(address: string): string {
  const url = parseUrl(address);
  return isWebUrl(url) ? url.host : readableAddress(address);
}

/** The host comes first, since a page's own title rarely says which site it is from. */
export function popupWindowTitle(address: string, pageTitle: string): string {
  const url = parseUrl(address);
  const title = pageTitle.trim();
  if (!isWebUrl(url)) return title || "Pop-up";
  return title && title !== url.host ? `${url.host} - ${title}` : url.host;
}

export interface ShowRequest {
  kind: "browser" | "pdf";
  target: string;
  loaded: string;
  reload?: boolean;
  navigate?: boolean;
}

/**
 * What a tab that is shown has to load; empty for nothing. A web tab's `target` still names the previous page while a
 * new one starts to load, so a difference alone is no reason to load it.
 */
export function previewLoadTarget({ kind, target, loaded, reload, navigate }: ShowRequest): string {
  const loads = reload || (kind === "browser" ? !loaded || navigate : target !== loaded);
  return loads ? target : "";
}

export type DocumentLinkTarget =
  { type: "bookmark"; name: string } | { type: "web" | "mail"; url: string } | { type: "none" };

/** The links of a Word document are its author's, so only three kinds are followed. */
export function documentLinkTarget(value: unknown): DocumentLinkTarget {
  const text = textOf(value).trim();
  if (text.startsWith("#")) {
    const name = decoded(text.slice(1)) ?? text.slice(1);
    return name ? { type: "bookmark", name } : { type: "none" };
  }
  const url = parseUrl(text);
  if (url?.protocol === "mailto:") return { type: "mail", url: url.href };
  return isWebUrl(url) ? { type: "web", url: url.href } : { type: "none" };
}

/** Each part is encoded, so that "#" and "?" in a file's name stay part of it. */
function asFileAddress(text: string): string {
  const encoded = (parts: string[]) => parts.map(encodeURIComponent).join("/");
  if (text.startsWith("/")) return `file://${encoded(text.split("/"))}`;
  if (/^[a-z]:[\\/]/i.test(text))
    return `file:///${text.slice(0, 2)}/${encoded(text.slice(3).split(/[\\/]/))}`;
  return text;
}

function checkLocalPage(text: string): AddressCheck {
  const url = parseUrl(text);
  const path = url && decoded(url.pathname);
  if (!url || path === null) return { ok: false, error: "That local page address is not valid." };
  if (url.host || /%2f|%5c/i.test(url.pathname) || path.includes("\0") || kindForPath(path) !== "html")
    return { ok: false, error: "Choose a local HTML page (.html, .htm or .xhtml)." };
  return { ok: true, url: url.href };
}

/** Servers on this computer nearly always speak plain HTTP. */
function withSchemeOrAsSearch(text: string): string {
  const first = text.split("/")[0]!;
  if (!isHost(first)) return `https://${SEARCH_HOST}/search?q=${encodeURIComponent(text)}`;
  const host = BRACKETED.exec(first)?.[1] ?? first.split(/[:?#]/)[0]!;
  return `${LOOPBACK.test(host) ? "http" : "https"}://${text}`;
}

/** Whether an address can begin so. A sentence with a full stop in it can't. */
function isHost(first: string): boolean {
  if (/\s/.test(first)) return false;
  return (
    first === "localhost" ||
    first.includes(".") ||
    BRACKETED.test(first) ||
    /^[^:]+:\d+(?:[?#]|$)/.test(first)
  );
}

export function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
