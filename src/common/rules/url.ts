/** Both sides have the standard's address parser, but neither's types are at hand here. */
export interface ParsedUrl {
  readonly href: string;
  readonly origin: string;
  readonly protocol: string;
  readonly host: string;
  readonly pathname: string;
  readonly searchParams: { get(name: string): string | null };
}

declare const URL: { parse(text: string): ParsedUrl | null };

/** Null for a text that is no absolute address. */
export function parseUrl(text: string): ParsedUrl | null {
  return URL.parse(text);
}

export function isWebUrl(url: ParsedUrl | null): url is ParsedUrl {
  return url?.protocol === "http:" || url?.protocol === "https:";
}
