/** The tools that the speech model may call. There are none yet, so Wren can only talk. */
import type { TalkTools } from "../talk-tools.ts";

export const talkTools: TalkTools = {
  host: () => null,
  actions: {
    TOOLS: [],
    run: async (name) => ({ ok: false, error: `Unknown action ${name}.` }),
    screenNow: (_host, front) => ({ page: "agents", chat: null, chatShown: false, front }),
    screenLine: () => "What is on the user's screen is not known.",
    screenLabel: () => "not known",
  },
  match: {
    findChat: () => ({ ok: false, error: "No chat was named.", matches: [] }),
    switchRequest: () => "",
    heardSpeech: (transcript) =>
      transcript.trim() ? { real: true, reason: "speech" } : { real: false, reason: "empty" },
    podcastEcho: () => false,
    isHush: () => false,
    isYes: () => false,
    asksWhere: () => false,
  },
  memory: { forTalk: async () => "" },
  look: { asking: () => false, reset: () => {}, handedTo: () => false, finishNote: () => "" },
  control: { stopped: () => {}, stopNote: () => "The user stopped you.", reset: () => {} },
};
