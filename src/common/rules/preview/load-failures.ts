/** Why a page did not load, for the user. The browser only has a code for it. */
import { parseUrl } from "../url.ts";

type Tell = (site: string, code: string) => string;

const REASONS: [code: RegExp, tell: Tell][] = [
  [
    /^ERR_CONNECTION_REFUSED|^ERR_ADDRESS_UNREACHABLE/,
    (site) => `Nothing answers at ${site}. Is its server running?`,
  ],
  [/^ERR_NAME_NOT_RESOLVED/, (site) => `There is no site at ${site}.`],
  [/^ERR_INTERNET_DISCONNECTED|^ERR_NETWORK_CHANGED/, () => "This computer is offline."],
  [/TIMED_OUT$/, (site) => `${site} takes too long to answer.`],
  [/^ERR_(?:EMPTY_RESPONSE|CONNECTION_(?:RESET|CLOSED))/, (site) => `${site} broke off without an answer.`],
  [/^ERR_SSL/, (site) => `${site} has no secure connection. Try its address with http:// in front.`],
  [/^ERR_CERT/, (site) => `The certificate of ${site} can't be trusted, so the page was not opened.`],
  [/^ERR_TOO_MANY_REDIRECTS/, (site) => `${site} sends its visitors in a circle.`],
  [/^ERR_UNSAFE_PORT/, (site) => `Browsers open no page at ${site}: that port belongs to another service.`],
  [/^ERR_FILE_NOT_FOUND/, () => "That local page no longer exists or cannot be read."],
  [
    /^HTTP ERROR 407/,
    (site) =>
      `The proxy on the way to ${site} refuses the user name or password that this computer has for it.`,
  ],
  [/^HTTP ERROR \d+/, (site, code) => `${site} answered with an error (${code.slice(-3)}).`],
];

export function loadFailure(code: string, address: string): string {
  const site = parseUrl(address)?.host || "the site";
  const tell = REASONS.find(([known]) => known.test(code))?.[1];
  return tell?.(site, code) ?? "The page could not be loaded.";
}
