/** Wren in the page: the orb, and the talk, whose code is loaded at the first press on the orb. */
import type { VoiceStatus } from "../../../common/contract/records/voice.ts";
import { DEFAULT_NAME } from "../../../common/rules/voice/voice-choices.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { productEvent } from "../../shared/product-events.ts";
import { createOrb } from "./orb/orb.ts";
import { quietFlags } from "./talk/flags.ts";
import type { Talk } from "./talk/talk.ts";
import { WREN_ENABLED, WREN_VOICE_LOCK } from "./wren-events.ts";

export function openWren(place: HTMLElement) {
  const { zpVoice } = window;
  let talk: Talk | undefined;
  let loading: Promise<Talk> | undefined;
  let name = DEFAULT_NAME;

  const loadTalk = () =>
    (loading ??= import("./page-talk.ts").then(({ openPageTalk }) => {
      talk = openPageTalk((note) => orb.draw(note));
      talk.agentName = name;
      return talk;
    }));

  const orb = createOrb(
    place,
    () => ({
      phase: talk?.phase ?? "off",
      flags: talk?.flags ?? quietFlags(),
      agentName: talk?.agentName ?? name,
      chatName: talk?.chatOnScreen() ?? "",
    }),
    {
      toggle: async () => (await loadTalk()).toggle(),
      start: async () => (await loadTalk()).start(),
      stop: () => talk?.stop(),
      mute: (isMuted) => talk?.setMuted(isMuted),
      acceptOffer: () => void talk?.acceptOffer(),
      async saveKey(key) {
        const answer = await answerOf(zpVoice.setKey(key));
        if (!answer.ok) return answer.error;
        // Saving may have taken a while, since the system may ask for its own password. The user may have
        // closed the card in the meantime.
        if (talk?.phase === "key") void talk.connect();
        return "";
      },
    },
  );

  async function applyAccess(): Promise<void> {
    const status: VoiceStatus | null = await zpVoice.status().catch(() => null);
    const isOn = status?.available === true && status.enabled !== false;
    if (isOn) {
      name = status.name || DEFAULT_NAME;
      if (talk?.phase === "off") talk.agentName = name;
      productEvent("feature_exposed", { feature_id: "wren", eligibility: "enabled" });
    } else if (talk && talk.phase !== "off") talk.stop("access_off");
    orb.allow(isOn);
  }

  window.zpDash.onAppFeaturesChanged(() => void applyAccess());
  window.addEventListener(WREN_ENABLED, () => void applyAccess());
  window.addEventListener(WREN_VOICE_LOCK, (event) => {
    if (event instanceof CustomEvent && event.detail?.on === false) talk?.turnOffVoiceLock();
  });
  return applyAccess();
}
