/**
 * What `common` uses of the standard `URL`. Pages and the main process both have it, but the compiler knows
 * neither's types here.
 */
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
