/** Links in web pages that another program opens. Any other kind could start whatever is installed here. */
import { parseUrl } from "../url.ts";
import { decoded } from "./address.ts";

const KINDS: Record<string, { program: string; act: string }> = {
  "mailto:": { program: "mail", act: "writes to" },
  "tel:": { program: "phone", act: "calls" },
};
/** Some mail programs take more from an address, such as files to attach. */
const MAIL_FIELDS = /^(?:to|cc|bcc|subject|body)=/i;
const RECIPIENTS = /^(?:to|cc|bcc)=/i;
/**
 * What is left out of the addresses that the question shows. They come from the page, and must not read like
 * a sentence of the app's.
 */
const NOT_IN_ADDRESSES = /[^\p{L}\p{M}\p{N}_@.+*#&'=~-]/gu;
const MOST_SHOWN = 5;
const LONGEST_SHOWN = 60;

export interface ProgramLink {
  /** The address with only those fields that a link may set. */
  url: string;
  question: string;
  /** Who will be written to or called. */
  detail: string;
}

/** Null for an address that no page may open. */
export function programLink(address: string): ProgramLink | null {
  const url = parseUrl(address);
  const kind = url && KINDS[url.protocol];
  if (!kind) return null;
  const [, query = ""] = /\?([^#]*)/.exec(url.href) ?? [];
  const fields = query.split("&").filter((field) => MAIL_FIELDS.test(field));
  const whom = [url.pathname, ...fields.filter((field) => RECIPIENTS.test(field))];
  return {
    url: url.protocol + url.pathname + (fields.length > 0 ? `?${fields.join("&")}` : ""),
    question: `Open your ${kind.program} program?`,
    detail: `The link ${kind.act} ${recipients(whom)}.`,
  };
}

function recipients(written: string[]): string {
  const all = written
    .map((text) => text.replace(RECIPIENTS, ""))
    .flatMap((text) => (decoded(text) ?? text).split(/[,;]/))
    .map((one) => one.replaceAll(NOT_IN_ADDRESSES, ""))
    .filter(Boolean);
  const shown = all.slice(0, MOST_SHOWN).map((one) => one.slice(0, LONGEST_SHOWN));
  const more = all.length - shown.length;
  return shown.join(", ") + (more > 0 ? ` and ${more} more` : "") || "nobody yet";
}
