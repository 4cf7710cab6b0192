/** An agent CLI runs this as the MCP server of one account. It holds no token: the app answers for the account. */

import { type Fields, fieldsOf, listOf, textOf } from "../../common/rules/loose-json.ts";
import { serveMcp, toolFailure } from "../base/sockets/mcp-stdio.ts";
import { askAsChat } from "../base/sockets/socket-client.ts";

const LIMITS = { timeoutMs: 140_000, maxAnswerChars: 64 * 1024 * 1024 };

const [server = ""] = process.argv.slice(2);
const tools = ask({ ask: "list" });

await serveMcp({
  serverInfo: { name: server, version: "1" },
  list: async () => listOf((await tools).tools),
  async call(tool, args) {
    const { ok, text, result } = await ask({ ask: "call", tool, args });
    return ok ? fieldsOf(result) : toolFailure(textOf(text));
  },
});

async function ask(request: object): Promise<Fields> {
  const project = process.env.TAMSEL_MCP_PROJECT;
  const asked = await askAsChat("TAMSEL_MCP", { server, project, ...request }, LIMITS);
  return asked.ok ? fieldsOf(asked.answer) : { ok: false, text: "Tamsel could not be reached." };
}
