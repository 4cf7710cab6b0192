import { bridgeObject, lasting, notice, push } from "./operations.ts";

/**
 * Records for dictation where no backend program does. The pill's page does it; on a computer that can't show the pill,
 * the dashboard's.
 */
export const zpMicrophone = bridgeObject("zpMicrophone", ["overlay", "dashboard"], {
  onRecord: lasting(push<boolean>()),
  /** Samples of 32 bits, 16,000 a second. */
  sound: notice<[samples: Uint8Array]>(),
  /** Without words, the main process finds its own. */
  failed: notice<[why: string]>(),
});
