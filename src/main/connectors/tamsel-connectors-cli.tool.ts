import { type Fields, fieldsOf, isFields, parseJson } from "../../common/rules/loose-json.ts";
import { askApp, sentenceFor } from "../base/sockets/socket-client.ts";

const USAGE = `Usage:
  tamsel-connectors accounts
  tamsel-connectors tools <account> [tool]
  tamsel-connectors call <account> <tool> '<json>'`;
const LIMITS = { timeoutMs: 140_000, maxAnswerChars: 64 * 1024 * 1024 };

const TOO_SLOW = "Tamsel did not answer in time. What you asked for may have been done all the same.";

const { ok, text, ...answer } = await run(process.argv.slice(2));
console.log(JSON.stringify(ok ? answer : { error: text }, null, 2));
process.exitCode = ok ? 0 : 1;

async function run([command, account, tool, json = "{}", ...rest]: string[]): Promise<Fields> {
  const isWhole =
    command === "accounts" ? !account : command === "tools" ? account : command === "call" && tool;
  if (!isWhole || rest.length > 0) return { ok: false, text: USAGE };
  const args = parseJson(json);
  if (!isFields(args))
    return { ok: false, text: "The last argument must be a JSON object, in single quotes." };

  const { TAMSEL_CONNECTORS_SOCKET: path, TAMSEL_CONNECTORS_CAPABILITY: key } = process.env;
  if (!path)
    return {
      ok: false,
      text: "No account is turned on for this chat. The user can turn one on under the message box in Tamsel.",
    };
  const asked = await askApp(path, { key, command, account, tool, args }, LIMITS);
  return asked.ok ? fieldsOf(asked.answer) : { ok: false, text: sentenceFor(asked, TOO_SLOW) };
}
