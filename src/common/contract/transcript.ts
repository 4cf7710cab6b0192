import { bridgeObject, lasting, push } from "./operations.ts";

/** The whole text so far, which the box above the dictation pill shows. */
export interface LiveWords {
  text: string;
  placement: "above";
}

export const zenpodTranscript = bridgeObject("zenpodTranscript", ["transcript"], {
  onUpdate: lasting(push<LiveWords>()),
});
