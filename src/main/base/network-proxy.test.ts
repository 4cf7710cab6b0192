import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { selfSigned } from "../../../test/site.ts";
import { exchange } from "../cloud/exchange.ts";
import { fetchAnywhere, useProxy } from "./network-proxy.ts";

async function serve(t: TestContext, answer: RequestListener) {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return { server, host: `127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test("requests leave through the proxy with its password, and local ones don't", async (t) => {
  const asked: string[] = [];
  const proxy = await serve(t, (_, response) => response.end());
  proxy.server.on("connect", ({ url, headers }, socket) => {
    asked.push(`${url} ${atob(headers["proxy-authorization"]!.split(" ")[1]!)}`);
    socket.end("HTTP/1.1 502 Not now\r\n\r\n");
  });
  const local = await serve(t, (_, response) => response.end("here"));
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);

  assert.equal(useProxy({}, log), undefined);
  assert.equal(useProxy({ HTTPS_PROXY: "ftp://ada:pass@proxy.test" }, log), undefined);
  assert.ok(lines.length === 1 && !lines[0]!.includes("pass"));

  const found = useProxy({ http_proxy: `ada:p%40ss@${proxy.host}`, NO_PROXY: "intranet.test" }, log);
  assert.deepEqual([found?.server, found?.password], [`http://${proxy.host}`, "p@ss"]);
  const idle = { ms: 10_000, text: "late" };
  await assert.rejects(fetch("https://installers.test/install.sh"));
  await assert.rejects(exchange("https://cloud.test/v1", { method: "GET", headers: {}, idle }));
  assert.deepEqual(asked, ["installers.test:443 ada:p@ss", "cloud.test:443 ada:p@ss"]);

  assert.equal(await (await fetch(`http://${local.host}/`)).text(), "here");
  assert.equal((await exchange(`http://${local.host}/`, { method: "GET", headers: {}, idle })).body, "here");
});

test("whom the computer trusts is trusted here too", { skip: process.platform !== "linux" }, async (t) => {
  const folder = scratchFolder(t);
  const server = createSecureServer(selfSigned(folder), (_, response) => response.end("here"));
  t.after(() => server.close().closeAllConnections());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `https://localhost:${(server.address() as AddressInfo).port}/`;
  // Where the system looks for the computer's own list.
  process.env.SSL_CERT_FILE = join(folder, "site.pem");
  await assert.rejects(fetch(address));
  assert.equal(await (await fetchAnywhere(address)).text(), "here");
});
