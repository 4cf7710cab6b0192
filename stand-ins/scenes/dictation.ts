import type { Scene } from "./scene.ts";

const NOTE = "Please move the release to Thursday, and tell the team that the tests are green.";

export const dictationScenes: Record<string, Scene> = {
  dictation: {
    about: "a held key: the pill, the live words, and a new line in History",
    backend: {
      dictations: [
        { text: NOTE, heard: "please move the release to thursday and tell the team the tests are green" },
      ],
      spoken: { text: "Add a test for an empty basket." },
      transcript: { text: "Welcome, everybody. Today we look at the plan for spring.", duration_sec: 65 },
      selection: { text: "Kubernetes" },
    },
  },
  "hands-free": {
    about: "a recording that goes on until the pill's tick or cross",
    backend: { dictations: [{ text: NOTE, handsFree: true }] },
  },
  "no-field": {
    about: "words that no text field took, on their card",
    backend: { dictations: [{ text: NOTE, ending: "no-target" }] },
  },
  learned: {
    about: "a word that the Dictionary has learnt, with Undo",
    backend: { dictations: [{ text: "Ask Zofia about the invoice.", learned: ["Zofia"] }] },
  },
  silence: {
    about: "a microphone that hears nothing",
    backend: { dictations: [{ text: NOTE, ending: "silence" }] },
  },
  battery: {
    about: "a battery that is nearly empty, from the demo's start on",
    env: { TAMSEL_SIMULATE_BATTERY_PERCENT: "4" },
    backend: { dictations: [{ text: NOTE }] },
  },
  unclear: {
    about: "speech that could not be made out",
    backend: { dictations: [{ text: "Mumbled.", ending: "error" }] },
  },
};
