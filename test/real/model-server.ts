/**
 * A model service on loopback that says what a case has scripted, and keeps what it was sent:
 *
 *   { "Run the tests": [[{ run: "npm test" }], [{ say: "All green." }]] }
 *
 * A key is a cue, and its value holds one reply for each request that follows the cue. The reply is chosen from the
 * conversation in the request, never by counting requests: naming, subagents and retries come in between.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { type Fields, fieldsOf } from "../../src/common/rules/loose-json.ts";
import type { Refusal } from "../../stand-ins/agent-cli/script.ts";

export type ModelScript = Record<string, Reply[]>;

/** A function chooses the reply by the request, for example by its model. */
export type Reply = Part[] | Refusal | ((request: Received) => Part[] | Refusal);

export type Part =
  /**
   * With `until` the words are streamed, and their block stays open until the case releases that name. With `fills` the
   * model's window counts as full after them: only OpenCode hears of that.
   */
  | { say: string; until?: string; fills?: true }
  | { think: string }
  | { run: string }
  | { write: string; content: string }
  | { edit: string; old: string; new: string }
  /** A subagent, whose brief is a cue of its own. */
  | { helper: string; background?: boolean }
  /** A message to a subagent, by its id. */
  | { tell: string; message: string }
  /** A tool by the CLI's own name for it. */
  | { tool: string; input: object };

/** One request, in terms that hold for every service. */
export interface Received {
  model: string;
  system: string;
  tools: string[];
  /** The results of tools are messages that are not by the model. */
  messages: { byModel: boolean; text: string }[];
  body: Fields;
}

/** How one service's requests and answers are worded. */
export interface Wire {
  read(body: Fields): Received;
  answer(parts: Part[], exchange: Exchange): Promise<void>;
  refuse(refusal: Refusal, response: ServerResponse): void;
}

export interface Exchange {
  request: Received;
  response: ServerResponse;
  /** Paths in a script are relative to this folder. */
  folder: string;
  released(gate: string): Promise<void>;
}

/**
 * Words in the prompt of the naming pass. That prompt quotes the whole chat with its cues, so this one always
 * comes first.
 */
export const NAMING = "Name this coding session";

export async function openModelServer(wire: Wire, given: ModelScript, folder: string) {
  const script: ModelScript = { [NAMING]: [[{ say: "scripted-name" }]], ...given };
  const received: (Received & { cue: string })[] = [];
  const gates = new Map<string, PromiseWithResolvers<void>>();
  const gate = (name: string) => gates.get(name) ?? gates.set(name, Promise.withResolvers()).get(name)!;

  const server = createServer({ noDelay: true }, async (incoming, response) => {
    if (incoming.method !== "POST") return void response.writeHead(404).end();
    const request = wire.read(fieldsOf(await json(incoming).catch(() => ({}))));
    const { cue, step } = newestCue(request, Object.keys(script));
    received.push({ ...request, cue });
    const scripted = script[cue]?.[step] ?? [{ say: "Nothing is scripted for this." }];
    const reply = typeof scripted === "function" ? scripted(request) : scripted;
    if (typeof reply === "string") wire.refuse(reply, response);
    else await wire.answer(reply, { request, response, folder, released: (name) => gate(name).promise });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The requests in which this was the newest cue, oldest first. */
    received: (cue: string): Received[] => received.filter((request) => request.cue === cue),
    requestCount: () => received.length,
    release: (name: string) => gate(name).resolve(),
    /** Breaks off every answer under way. */
    hangUp: () => server.closeAllConnections(),
    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** All that a request tells the model beside its standing prompt. */
export function conversationOf(request: Received | undefined): string {
  return request?.messages.map(({ text }) => text).join("\n") ?? "";
}

function newestCue({ messages }: Received, cues: string[]): { cue: string; step: number } {
  let step = 0;
  for (const { byModel, text } of messages.toReversed()) {
    const found = byModel ? [] : cues.filter((cue) => text.includes(cue));
    // A text may begin with a handover, whose cues are old. So the last one in the text counts.
    const newest = found.sort((one, other) => text.lastIndexOf(one) - text.lastIndexOf(other)).at(-1);
    if (newest) return { cue: found.includes(NAMING) ? NAMING : newest, step };
    if (byModel) step++;
  }
  return { cue: "", step };
}
