/** A stand-in's end of JSON-RPC, one message a line. */
import assert from "node:assert/strict";
import { setTimeout } from "node:timers/promises";
import { type Fields, fieldsOf, parseJson, textOf } from "../../src/common/rules/loose-json.ts";
import { log } from "../frame.ts";
import { Failure, inputLines, print } from "./player.ts";
import { readScript } from "./script.ts";

/** Throws a `Failure` to refuse. What it answers to a notification is dropped. */
type Handler = (method: string, params: Fields) => object | Promise<object>;

export class RpcPeer {
  /** When true, the end of the input doesn't end the process. */
  deaf = false;
  readonly #asking = new Map<unknown, (result: Fields) => void>();
  #requests = 0;

  async serve(handle: Handler): Promise<void> {
    await setTimeout(readScript()?.startDelayMs ?? 0);
    for await (const line of inputLines()) {
      log({ input: line });
      const { jsonrpc, id, method, params, result } = fieldsOf(parseJson(line));
      assert.equal(jsonrpc, "2.0");
      if (method) void respond(id, () => handle(textOf(method), fieldsOf(params)));
      else this.#asking.get(id)?.(fieldsOf(result));
    }
    if (!this.deaf) process.exit(0);
  }

  notify(method: string, params: object): void {
    send({ method, params });
  }

  /** Sends a request, and returns its result. A refusal counts as an empty one. */
  request(method: string, params: object, signal: AbortSignal): Promise<Fields> {
    const id = this.#requests++;
    send({ id, method, params });
    return new Promise((resolve, reject) => {
      this.#asking.set(id, resolve);
      signal.addEventListener("abort", () => reject(signal.reason));
    });
  }
}

async function respond(id: unknown, answer: () => object | Promise<object>): Promise<void> {
  try {
    const result = await answer();
    if (id !== undefined) send({ id, result });
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    send({ id, error: { code: -32603, message: error.message } });
  }
}

function send(message: object): void {
  print({ jsonrpc: "2.0", ...message });
}
