/** A small web site on this computer, for the tests of web views. */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";

/** A page's HTML, or whatever answers the request. */
export type Route = string | ((response: ServerResponse, request: IncomingMessage) => void);

export interface Site {
  /** An address at "localhost". The same server by "127.0.0.1" is another site to a browser. */
  url(path: string, host?: string): string;
  /** The paths that were asked for. */
  readonly asked: string[];
  /** What pages have said with `say(text)`. */
  readonly said: string[];
  close(): void;
}

const HEAD = `<!doctype html><meta charset="utf-8"><link rel="icon" href="data:,">
<style>body { margin: 0 } .row { display: block; box-sizing: border-box; width: 300px; height: 40px; margin: 0 }</style>
<script>const say = (text) => void fetch("/said?" + encodeURIComponent(text), { keepalive: true })</script>`;

/** The middle of an element of the class `row`, counted from the page's top. */
export const row = (index: number, x = 20) => ({ x, y: index * 40 + 20 });

export async function serveSite(routes: Record<string, Route>): Promise<Site> {
  const asked: string[] = [];
  const said: string[] = [];
  const server = createServer((request, response) => {
    const { pathname, search } = new URL(request.url!, "http://localhost");
    const route = routes[pathname];
    if (pathname === "/said") said.push(decodeURIComponent(search.slice(1)));
    else asked.push(pathname);
    if (typeof route === "function") return route(response, request);
    response.setHeader("content-type", "text/html").end(HEAD + (route ?? ""));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  return {
    url: (path, host = "localhost") => `http://${host}:${port}${path}`,
    asked,
    said,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** What a secure server needs. No browser trusts this certificate. It takes openssl to make it. */
export function selfSigned(folder: string): { key: Buffer; cert: Buffer } {
  const pem = join(folder, "site.pem");
  const asked = `req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -keyout ${pem} -out ${pem}`;
  execFileSync("openssl", asked.split(" "), { stdio: "ignore" });
  const both = readFileSync(pem);
  return { key: both, cert: both };
}

/** A PDF of one page with this line in large letters at its top. */
export const pdfWith = (line: string) => pdfOf(`BT /F1 60 Tf 20 720 Td (${line}) Tj ET`);

/** A PDF whose pages are filled with these colours: "100" is red, "010" green. */
export const pdfIn = (...colours: string[]) =>
  pdfOf(...colours.map((colour) => `${[...colour].join(" ")} rg 0 0 612 792 re f`));

/** A page for each list of drawing commands. The viewer mends the missing index by itself. */
function pdfOf(...pages: string[]): string {
  const font = "<</Font <</F1 <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> >> >>";
  return `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[${pages.map((_, at) => `${3 + 2 * at} 0 R`).join(" ")}]/Count ${pages.length}>> endobj
${pages
  .map(
    (
      drawn,
      at,
    ) => `${3 + 2 * at} 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents ${4 + 2 * at} 0 R
  /Resources ${font} >> endobj
${4 + 2 * at} 0 obj <</Length ${drawn.length}>> stream
${drawn}
endstream endobj`,
  )
  .join("\n")}
trailer <</Root 1 0 R>>
%%EOF`;
}
