/** An agent CLI runs this as the MCP server of one account. It holds no token: the app answers for the account. */
import { serveMcp } from "../base/mcp-stdio.ts";
import { askAsChat } from "../base/socket-client.ts";
import { type Fields, fieldsOf, listOf, textOf } from "../rules/loose-json.ts";

const LIMITS = { timeoutMs: 140_000, maxAnswerChars: 64 * 1024 * 1024 };

const [server = ""] = process.argv.slice(2);

async function ask(request: object): Promise<Fields> {
  const project = process.env.TAMSEL_MCP_PROJECT;
  const asked = await askAsChat("TAMSEL_MCP", { server, project, ...request }, LIMITS);
  if (!asked.ok) throw new Error("Tamsel could not be reached.");
  const answer = fieldsOf(asked.answer);
  if (!answer.ok) throw new Error(textOf(answer.text));
  return answer;
}

await serveMcp({
  name: server,
  list: () =>
    ask({ ask: "list" }).then(
      ({ tools }) => [...listOf(tools)],
      () => [],
    ),
  call: async (tool, args) => fieldsOf((await ask({ ask: "call", tool, args })).result),
});
