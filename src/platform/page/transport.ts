/** The page's end of the bridge. It runs before any script of the page and keeps its way to the host to itself. */
import { readPlainData, writePlainData } from "../../common/rules/plain-data.ts";
import { BINDING, type FromPage, HANDSHAKE, type ToPage } from "../chromium/messages.ts";
import type { Os } from "../desktop.ts";
import { type InstallBridge, LISTENING_EVENT, LISTENS_LATER, type PageTransport } from "../page-transport.ts";
import { base64 } from "./base64.ts";
import { suppressBrowserDefaults } from "./browser-defaults.ts";
import { holdFileEvents } from "./file-paths.ts";
import { type KeyWatch, watchKeys } from "./keys.ts";
import { sendInPieces } from "./outgoing.ts";
import { createTextMenu } from "./text-menu.ts";

export interface PageFacts {
  kind: string;
  startArguments: readonly string[];
  os: Os;
}

export function start(facts: PageFacts, installBridge?: InstallBridge): void {
  const scope = window as unknown as Record<string, (text: string) => void>;
  const host = sendInPieces(scope[BINDING]!);
  delete scope[BINDING];
  /** Messages of the same moment leave as one, since the browser holds the page still for each. */
  const said: string[] = [];
  const sendSaid = () => host(`[${said.splice(0)}]`);
  const post = (message: FromPage) => {
    if (said.push(writePlainData(message, base64)) === 1) queueMicrotask(sendSaid);
  };

  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  /** The beginning of a long message whose end is still on its way. */
  const pieces: string[] = [];
  let lastCall = 0;
  /** The pushes since the page has loaded, for listeners that are still to come. Null once all are there. */
  let early: { channel: string; payload: unknown }[] | null = [];
  let keys: KeyWatch = { takes: [], reportAll: false };

  const textMenu = createTextMenu(window, (command) => post({ kind: "edit", command }));
  watchKeys(
    window,
    () => keys,
    (press) => post({ kind: "key", press }),
  );
  const files = holdFileEvents(window, (batch, count) => post({ kind: "files", batch, count }));
  window.addEventListener("focus", () => post({ kind: "focus", on: true }));
  window.addEventListener("blur", () => post({ kind: "focus", on: false }));
  const everyoneListens = () => {
    early = null;
  };
  window.addEventListener(LISTENING_EVENT, everyoneListens);
  window.addEventListener("load", () => {
    if (!(LISTENS_LATER in document.documentElement.dataset)) everyoneListens();
    post({ kind: "loaded" });
  });
  suppressBrowserDefaults(window, textMenu);

  const transport: PageTransport = {
    ...facts,
    expose(name, value) {
      Object.defineProperty(window, name, { value, enumerable: true });
    },
    request(name, values) {
      const call = ++lastCall;
      return new Promise((resolve, reject) => {
        post({ kind: "request", call, name, values });
        calls.set(call, { resolve, reject });
      });
    },
    notice: (name, values) => post({ kind: "notice", name, values }),
    on(channel, callback) {
      const group = listeners.get(channel) ?? new Set();
      const entry = (payload: unknown) => callback(payload);
      listeners.set(channel, group.add(entry));
      // Not before the caller has gone on: it may still be making what its callback needs.
      for (const push of early ?? [])
        if (push.channel === channel)
          queueMicrotask(() => group.has(entry) && guarded(() => entry(push.payload)));
      return () => void group.delete(entry);
    },
    pathOfFile: files.pathOf,
  };

  function receive(message: ToPage): void {
    switch (message.kind) {
      case "answer":
        calls.get(message.call)?.resolve(message.value);
        calls.delete(message.call);
        break;
      case "failure":
        calls.get(message.call)?.reject(new Error(message.message));
        calls.delete(message.call);
        break;
      case "push":
        early?.push(message);
        for (const listener of [...(listeners.get(message.channel) ?? [])])
          guarded(() => listener(message.payload));
        break;
      case "keys":
        keys = message;
        break;
      case "paths":
        files.settle(message.batch, message.paths);
        break;
    }
  }

  // The host takes hold of these functions through this line; nothing of them stands on the window.
  console.debug(HANDSHAKE, {
    gather: (piece: string) => void pieces.push(piece),
    receive: (last: string) => receive(readPlainData([...pieces.splice(0), last].join(""), base64) as ToPage),
    file: files.file,
  });

  try {
    installBridge?.(transport);
  } catch (error) {
    const { message, stack = "" } = error as Error;
    post({ kind: "bridge-error", message, stack });
  }
}

/** A callback's fault is the page's to report, not a reason for the others to miss their push. */
function guarded(run: () => void): void {
  try {
    run();
  } catch (error) {
    reportError(error);
  }
}
