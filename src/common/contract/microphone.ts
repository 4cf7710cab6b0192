import { bridgeObject, lasting, notice, push } from "./operations.ts";

/**
 * Records sound for dictation on a computer without a backend program. The dictation pill's page does it, or
 * the dashboard where the pill can't be shown.
 */
export const zpMicrophone = bridgeObject("zpMicrophone", ["overlay", "dashboard"], {
  onRecord: lasting(push<boolean>()),
  /** Samples of 32 bits, 16,000 a second. */
  sound: notice<[samples: Uint8Array]>(),
  /** `why` is a sentence for the user. When it is empty, the main process words one. */
  failed: notice<[why: string]>(),
});
