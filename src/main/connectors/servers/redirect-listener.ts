/** Where a server sends the user's browser back to after a sign-in: one page on this computer, for one answer. */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { PlainError } from "../../../common/rules/plain-error.ts";
import { isOwnCaller } from "../../../platform/own-port.ts";

const PATH = "/signed-in";

export interface RedirectListener {
  url: string;
  /** A random text that is sent along with the user, and has to come back with them. */
  state: string;
  /** The code that the server exchanges for the tokens. */
  code: Promise<string>;
  close(): void;
}

export async function listenForRedirect(): Promise<RedirectListener> {
  const state = randomBytes(32).toString("base64url");
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  // A failure may come before anybody awaits the code, and must not count as an unhandled rejection.
  code.catch(() => {});

  const server = process.getBuiltinModule("node:http").createServer(async (request, response) => {
    // Other users of this computer can read the whole address where the browser was started with it.
    const isOwn = await isOwnCaller(request.socket);
    const address = URL.parse(request.url ?? "", "http://127.0.0.1");
    const headers = {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      connection: "close",
    };
    // Any page of the user's browser can call this port, and must not end the sign-in.
    if (!isOwn || address?.pathname !== PATH || !isSame(address.searchParams.get("state") ?? "", state)) {
      response.writeHead(404, headers).end(page("This is not the sign-in that Tamsel waits for."));
      return;
    }
    const given = address.searchParams.get("code");
    response
      .writeHead(200, headers)
      .end(
        page(
          given ? "Signed in. You can close this tab and go back to Tamsel." : "Tamsel was not allowed in.",
        ),
      );
    server.close();
    if (given) resolve(given);
    else reject(new PlainError("The server did not let Tamsel in. Try again, and allow it there."));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${PATH}`,
    state,
    code,
    close: () => void server.close().closeAllConnections(),
  };
}

function isSame(given: string, expected: string): boolean {
  return given.length === expected.length && timingSafeEqual(Buffer.from(given), Buffer.from(expected));
}

function page(words: string): string {
  return `<!doctype html>
<html lang="en">
<meta name="viewport" content="width=device-width">
<title>Tamsel</title>
<style>
  :root { color-scheme: light dark; font: 16px/24px system-ui, sans-serif; }
  body { display: grid; place-items: center; min-height: 90vh; margin: 0 24px; }
</style>
<p>${words}</p>
</html>`;
}
