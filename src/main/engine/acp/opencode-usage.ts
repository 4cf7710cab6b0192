/** Over the protocol, OpenCode tells only what a turn's last request has used. Its own records have them all. */
import { type Fields, fieldsOf, isFields, numberOf, recordsOf } from "../../../common/rules/loose-json.ts";
import { askOpencode, type OpencodeServer } from "./opencode-port.ts";

/**
 * Begins to count what the session and its subagents use. The function that it returns tells the sum, in the form
 * of the protocol's answer. It tells nothing where OpenCode doesn't, and then the answer's own figures count.
 */
export async function countUsage(server: OpencodeServer, cwd: string): Promise<() => Promise<Fields>> {
  const before = await usedSoFar(server, cwd);
  return async () => {
    const now = before && (await usedSoFar(server, cwd));
    if (!now) return {};
    const used = Object.entries(now).map(([name, total]) => [name, total - numberOf(before[name])]);
    return { usage: Object.fromEntries(used) };
  };
}

async function usedSoFar(server: OpencodeServer, cwd: string): Promise<Record<string, number> | undefined> {
  const path = `/session/${server.sessionId}`;
  const [session, subagents] = await Promise.all(
    [path, `${path}/children`].map((asked) => askOpencode(server, asked, cwd)),
  );
  // An older OpenCode keeps no totals.
  if (!isFields(fieldsOf(session).tokens) || !Array.isArray(subagents)) return undefined;
  const all = recordsOf([session, ...subagents]).map(({ tokens }) => fieldsOf(tokens));
  const sum = (figures: unknown[]) => figures.reduce<number>((total, figure) => total + numberOf(figure), 0);
  return {
    inputTokens: sum(all.map(({ input }) => input)),
    outputTokens: sum(all.map(({ output }) => output)),
    thoughtTokens: sum(all.map(({ reasoning }) => reasoning)),
    cachedReadTokens: sum(all.map(({ cache }) => fieldsOf(cache).read)),
    cachedWriteTokens: sum(all.map(({ cache }) => fieldsOf(cache).write)),
    subagentsCost: sum(recordsOf(subagents).map(({ cost }) => cost)),
  };
}
