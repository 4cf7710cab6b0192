/** The tools that the speech model may call, put together for the page's talks. */
import { findChat } from "../../../../common/rules/voice/find-named.ts";
import { heardSpeech, podcastEcho } from "../../../../common/rules/voice/heard-speech.ts";
import { isHush, isYes } from "../../../../common/rules/voice/short-answers.ts";
import { asksWhere, switchRequest } from "../../../../common/rules/voice/spoken-requests.ts";
import { voiceHost } from "../../agents/voice/index.ts";
import type { TalkTools } from "../talk-tools.ts";
import { createWrenApps } from "./apps.ts";
import { TOOLS } from "./catalogue.ts";
import { createWrenAct } from "./control.ts";
import { createWrenLook } from "./hand-offs.ts";
import { createWrenMemory } from "./memory.ts";
import { createRun } from "./run.ts";
import { screenLabel, screenLine, screenNow } from "./screen-line.ts";

const tamselWrenLook = createWrenLook(voiceHost);
const tamselWrenApps = createWrenApps(voiceHost, tamselWrenLook);
const tamselWrenMemory = createWrenMemory(voiceHost);
const tamselWrenAct = createWrenAct();

const run = createRun({
  host: voiceHost,
  look: tamselWrenLook,
  apps: tamselWrenApps,
  memory: tamselWrenMemory,
  control: tamselWrenAct,
});

export const talkTools: TalkTools = {
  host: voiceHost,
  actions: { TOOLS, run, screenNow, screenLine, screenLabel },
  match: { findChat, switchRequest, heardSpeech, podcastEcho, isHush, isYes, asksWhere },
  memory: tamselWrenMemory,
  look: tamselWrenLook,
  control: tamselWrenAct,
};
