import type { PageTransport } from "../../platform/page-transport.ts";
import { followPresses } from "../shared/presses.ts";

/**
 * What the main process says during a press is heard after its click, in its order. Most lists are built anew at such
 * news, and the button that is being pressed would be gone.
 */
export function afterPresses(transport: PageTransport): PageTransport {
  let isPressed = false;
  const waiting: (() => void)[] = [];
  // Each is heard in a task of its own, as it would have been. A timer would wait longer for each.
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
