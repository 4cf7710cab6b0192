/** The tools that the speech model may call. There are none yet, so Wren can only talk. */
import { findChat } from "../../../rules/voice/find-named.ts";
import { heardSpeech, podcastEcho } from "../../../rules/voice/heard-speech.ts";
import { isHush, isYes } from "../../../rules/voice/short-answers.ts";
import { asksWhere, switchRequest } from "../../../rules/voice/spoken-requests.ts";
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
  match: { findChat, switchRequest, heardSpeech, podcastEcho, isHush, isYes, asksWhere },
  memory: { forTalk: async () => "" },
  look: { asking: () => false, reset: () => {}, handedTo: () => false, finishNote: () => "" },
  control: { stopped: () => {}, stopNote: () => "The user stopped you.", reset: () => {} },
};
