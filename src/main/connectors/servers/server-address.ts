import { PlainError } from "../../../common/rules/plain-error.ts";

/** What a user typed, as the address of an MCP server. */
export function serverAddress(typed: string): string {
  const url = URL.parse(typed.trim());
  if (!url || !/^https?:$/.test(url.protocol))
    throw new PlainError("Enter the server's full address, such as https://example.com/mcp.");
  if (url.username || url.password)
    throw new PlainError("The address must hold no name or password. You sign in in your browser.");
  if (!isSafe(url, url))
    throw new PlainError("The server's address must begin with https://, because your sign-in goes there.");
  url.hash = "";
  return url.href;
}

/** Whether a secret may go to `url`: over an encrypted connection, or to a server on this computer. */
export function isSafe(url: URL, server: URL): boolean {
  return url.protocol === "https:" || (url.protocol === "http:" && isLoopback(url) && isLoopback(server));
}

function isLoopback({ hostname }: URL): boolean {
  return /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);
}
