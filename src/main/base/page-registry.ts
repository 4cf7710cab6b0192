/**
 * Every call from a page to the main process passes here. The registry knows which handler answers an operation, and
 * refuses every caller that the contract doesn't name.
 */

import { basename } from "node:path";
import type { Refusal } from "../../common/contract/answers.ts";
import { NOT_AVAILABLE } from "../../common/contract/answers.ts";
import { operations as contractOperations } from "../../common/contract/index.ts";
import type {
  AnyNotice,
  AnyRequest,
  Member,
  Notice,
  Push,
  Request,
} from "../../common/contract/operations.ts";
import type { BridgeReceiver, Page, Sender } from "../../platform/desktop.ts";
import { codeOf } from "./files/whole-file.ts";
import { messageOf } from "./thrown.ts";

/** Threads and small programs import it from its own file, since this one brings the whole contract along. */
export { messageOf };

/**
 * What a handler looks like. The sent values have the contract's types, but a page can send anything: a handler checks
 * what it relies on. What it throws makes the page's call fail with that text, so a failure that can happen is
 * answered instead.
 *
 * These are conditional types so that the compiler knows the answer's type before it looks at a handler: otherwise
 * `{ ok: true }` reads as `{ ok: boolean }` there.
 */
export type RequestHandler<Operation> =
  Operation extends Request<infer _Args, infer Reply, infer Sent>
    ? (sender: Sender, ...sent: Sent) => Reply | Promise<Reply>
    : never;
export type NoticeHandler<Operation> =
  Operation extends Notice<infer _Args, infer Sent>
    ? (sender: Sender, ...sent: Sent) => void | Promise<void>
    : never;
export type ReplyOf<Operation> =
  Operation extends Request<infer _Args, infer Reply, infer _Sent> ? Reply : never;

type SentOf<Operation> = Operation extends Request<infer _Args, infer _Reply, infer Sent> ? Sent : never;

export type AnyHandler = (sender: Sender, ...sent: unknown[]) => unknown;
/** Takes an operation's handler and gives the one to use in its place, which answers and fails as the first does. */
export type RequestObserver = (operation: AnyRequest, handler: AnyHandler) => AnyHandler;

export interface PageRegistry {
  /**
   * `refused` is what any other caller than the operation's own pages gets: an answer, or an error whose text the
   * call fails with. Without it the call fails with a general text.
   */
  handle<Operation extends AnyRequest>(
    operation: Operation,
    handler: RequestHandler<Operation>,
    options?: { refused?: ReplyOf<Operation> | Error },
  ): void;
  onNotice<Operation extends AnyNotice>(operation: Operation, handler: NoticeHandler<Operation>): void;
  /**
   * Runs the operation for the user's phone, by the very handler that the pages reach. The sender's kind is then
   * "phone", and it has no page, so this is only for handlers that need none.
   */
  callForPhone<Operation extends AnyRequest>(
    operation: Operation,
    ...sent: SentOf<Operation>
  ): Promise<ReplyOf<Operation>>;
  /** For operations that exist only on another operating system. Calls of them fail. */
  notOnThisComputer(...operations: (AnyRequest | AnyNotice)[]): void;
  push<Payload, Heard extends unknown[], Lasting extends boolean>(
    page: Page,
    operation: Push<Payload, Heard, Lasting>,
    ...payload: undefined extends Payload ? [payload?: Payload] : [payload: Payload]
  ): void;
  /** Every request operation that is handled from now on goes through the observer. */
  observe(observer: RequestObserver): void;
  /** The operations that pages can call and that have no handler. */
  unanswered(): (AnyRequest | AnyNotice)[];
  readonly receiver: BridgeReceiver;
}

export interface PageRegistryOptions {
  log?: (line: string) => void;
  operations?: readonly Member[];
}

const PHONE: Sender = {
  kind: "phone",
  url: "",
  isTopFrame: false,
  get page(): Page {
    throw new Error("A phone has no page.");
  },
};

interface Entry<Operation> {
  readonly operation: Operation;
  handler?: AnyHandler;
  refused?: unknown;
}

export function createPageRegistry({
  log = () => {},
  operations = contractOperations(),
}: PageRegistryOptions = {}): PageRegistry {
  const requests = entriesOf(operations.filter((member): member is AnyRequest => member.kind === "request"));
  const notices = entriesOf(operations.filter((member): member is AnyNotice => member.kind === "notice"));
  const observers: RequestObserver[] = [];

  const receiver: BridgeReceiver = {
    async request(sender, name, values) {
      const entry = requests.get(name);
      if (!entry) throw new Error(`There is no operation "${name}".`);
      if (!accepts(entry.operation, sender)) {
        log(`[pages] ${name} refused to ${sender.kind} at ${sender.url}`);
        if (entry.refused === undefined) throw new Error(`"${name}" can't be called from here.`);
        if (entry.refused instanceof Error) throw entry.refused;
        return entry.refused;
      }
      if (!entry.handler) return { ...NOT_AVAILABLE };
      return entry.handler(sender, ...values);
    },

    notice(sender, name, values) {
      const entry = notices.get(name);
      if (!entry?.handler || !accepts(entry.operation, sender)) return;
      run(entry.handler, sender, values).catch((error) => log(`[pages] ${name} failed: ${error}`));
    },
  };

  return {
    receiver,

    handle(operation, handler, options) {
      const entry = unhandled(requests, operation.name);
      entry.handler = observers.reduce<AnyHandler>(
        (observed, observer) => observer(operation, observed),
        handler as AnyHandler,
      );
      entry.refused = options?.refused;
    },

    onNotice(operation, handler) {
      unhandled(notices, operation.name).handler = handler as AnyHandler;
    },

    async callForPhone(operation, ...sent) {
      const handler = requests.get(operation.name)?.handler;
      if (!handler) throw new Error("This control is not available in this app version.");
      return handler(PHONE, ...(sent as unknown[])) as ReplyOf<typeof operation>;
    },

    notOnThisComputer(...operations) {
      for (const { kind, name } of operations) {
        const entry = kind === "request" ? unhandled(requests, name) : unhandled(notices, name);
        entry.handler = () => {
          throw new Error("This is not available on this computer.");
        };
      }
    },

    push(page, operation, ...[payload]) {
      if (!page.isDestroyed()) page.send(operation.channel, payload);
    },

    observe(observer) {
      observers.push(observer);
    },

    unanswered: () =>
      [...requests.values(), ...notices.values()]
        .filter((entry) => !entry.handler)
        .map((entry) => entry.operation),
  };
}

/** The failure as a sentence for the user, whom the name of a system call tells nothing. */
export function reasonOf(error: unknown): string {
  const call = error instanceof Error && "syscall" in error ? String(error.syscall) : "";
  // Node says the same of a program that is missing and of a missing folder to run it in.
  const program = codeOf(error) === "ENOENT" && /^spawn(?:Sync)? (.+)/.exec(call)?.[1];
  if (program)
    return `"${basename(program)}" could not be started. Check that it is installed, and that the folder is still there.`;
  const isFileTrouble = call !== "" && !/^(?:spawn|connect)/.test(call);
  // Git puts "fatal:" before every refusal.
  return (isFileTrouble && FILE_TROUBLES[codeOf(error)]) || messageOf(error).replace(/^fatal: /, "");
}

const FILE_TROUBLES: Record<string, string> = {
  ENOSPC: "The disk is full.",
  EDQUOT: "The disk is full.",
  EROFS: "That disk can only be read.",
  EACCES: "The system did not allow it.",
  EPERM: "The system did not allow it.",
  ENOENT: "That file or folder is gone.",
};

export function refusalOf(error: unknown): Refusal {
  return { ok: false, error: reasonOf(error) };
}

/** For a handler whose work may fail: what the work returns, or why there is nothing. */
export async function answerWith<Facts>(work: () => Facts | Promise<Facts>) {
  try {
    return { ok: true as const, ...(await work()) };
  } catch (error) {
    return refusalOf(error);
  }
}

/** A page of another site, a frame inside a page or a page without the object may not call an operation. */
function accepts(operation: Member, sender: Sender): boolean {
  const pages: readonly string[] = operation.pages;
  return sender.page.isAppPage && sender.isTopFrame && pages.includes(sender.kind);
}

function entriesOf<Operation extends Member>(operations: Operation[]): Map<string, Entry<Operation>> {
  return new Map(operations.map((operation) => [operation.name, { operation }]));
}

function unhandled<Operation>(entries: Map<string, Entry<Operation>>, name: string): Entry<Operation> {
  const entry = entries.get(name);
  if (!entry) throw new Error(`"${name}" is not in the contract.`);
  if (entry.handler) throw new Error(`"${name}" is handled twice.`);
  return entry;
}

/** Starts at once, so notices keep their order, and turns a throw into a rejection. */
async function run(handler: AnyHandler, sender: Sender, values: unknown[]): Promise<void> {
  await handler(sender, ...values);
}
