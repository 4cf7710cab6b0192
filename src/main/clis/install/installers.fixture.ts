import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestContext } from "node:test";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";

export type Installers = Record<string, string | ((response: ServerResponse) => void)>;

/** A local server in the place of every maker's, with a script or an answer for each path. `env` points the app at it. */
export async function serveInstallers(t: Pick<TestContext, "after">, installers: Installers) {
  const server = createServer(({ url = "" }, response) => {
    const installer = installers[url];
    if (typeof installer === "function") installer(response);
    else response.writeHead(installer === undefined ? 404 : 200).end(installer);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  t.after(() => server.close().closeAllConnections());
  const host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { host, env: installersAt(host) };
}

export function installersAt(host: string): Record<string, string> {
  return Object.fromEntries(AGENT_CLIS.map((cli) => [`TAMSEL_INSTALL_HOST_${cli.toUpperCase()}`, host]));
}
