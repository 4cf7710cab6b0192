/** What the tests of the bridge scripts share. */

import type { PageTransport } from "../../platform/page-transport.ts";

/** Keeps what the bridge script sends and exposes, and pushes what a test tells it to. */
export function fakeTransport(options: Partial<PageTransport> & { answers?: Record<string, unknown> } = {}) {
  const { answers = {}, ...replaced } = options;
  const sent: [name: string, ...values: unknown[]][] = [];
  const exposed: Record<string, object> = {};
  const listeners = new Set<{ channel: string; callback: (payload: unknown) => void }>();

  const transport: PageTransport = {
    kind: "dashboard",
    startArguments: [],
    os: "darwin",
    expose(name, value) {
      exposed[name] = value;
    },
    async request(name, values) {
      sent.push([name, ...values]);
      if (name in answers) return answers[name];
      throw new Error(`Nobody answers ${name}.`);
    },
    notice(name, values) {
      sent.push([name, ...values]);
    },
    on(channel, callback) {
      const listener = { channel, callback };
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    pathOfFile: () => "",
    ...replaced,
  };

  return {
    transport,
    sent,
    exposed,
    push(channel: string, payload?: unknown) {
      for (const listener of listeners) if (listener.channel === channel) listener.callback(payload);
    },
  };
}

/** The messages of the uncaught errors that the page has while something runs. */
export function pageErrors(run: () => void): string[] {
  const messages: string[] = [];
  const keep = (event: ErrorEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    messages.push(event.error.message);
  };
  window.addEventListener("error", keep, { capture: true });
  run();
  window.removeEventListener("error", keep, { capture: true });
  return messages;
}
