import type { PageTransport } from "../../platform/page-transport.ts";
import { followPresses } from "../shared/presses.ts";

/**
 * While a mouse button is down, answers and pushes from the main process wait. They arrive after the click,
 * in their order. Most lists are rebuilt at such news, and the button under the pointer would be gone before
 * its click.
 */
export function afterPresses(transport: PageTransport): PageTransport {
  let isPressed = false;
  const waiting: (() => void)[] = [];
  // Each answer or push arrives in a task of its own, as it would without the wait. `setTimeout` would delay
  // each of them.
  const { port1: turns, port2: next } = new MessageChannel();
  const callNext = () => next.postMessage(null);
  turns.onmessage = () => {
    if (isPressed) return;
    waiting.shift()?.();
    if (waiting.length > 0) callNext();
  };
  const inTurn = (hear: () => void) => {
    if (isPressed || waiting.length > 0) waiting.push(hear);
    else hear();
  };
  followPresses(
    () => {
      isPressed = true;
    },
    () => {
      isPressed = false;
      callNext();
    },
  );

  return {
    ...transport,
    request: (name, values) =>
      new Promise((resolve, reject) => {
        transport.request(name, values).then(
          (answer) => inTurn(() => resolve(answer)),
          (error) => inTurn(() => reject(error)),
        );
      }),
    on(channel, callback) {
      let isListening = true;
      const end = transport.on(channel, (payload) => inTurn(() => isListening && callback(payload)));
      return () => {
        isListening = false;
        end();
      };
    },
  };
}
