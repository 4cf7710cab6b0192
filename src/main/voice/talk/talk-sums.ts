/** Counts of the talk that is going on, for the events that tell how Wren is used. They name no chat and no app. */

import type { TalkModel, Voice } from "../../../common/contract/records/voice.ts";
import { type Fields, textOf } from "../../../common/rules/loose-json.ts";
import { VOICE_ACTIONS } from "../../../common/rules/voice/action-names.ts";
import type { Analytics } from "../../base/analytics.ts";
import { countOf } from "../usage/prices.ts";

const ENDS = ["user", "failed", "access_off", "quit"];

export interface TalkSums {
  begin(talk: { model: TalkModel; voice: Voice }): void;
  /** Harmless when no talk is going on. */
  end(talkMs: unknown, reason: unknown): void;
  spent(costUsd: number): void;
  answered(): void;
  acted(entry: Fields): void;
}

export function createTalkSums({ track }: Analytics): TalkSums {
  let talk: { actions: number; answers: number; costUsd: number } | null = null;
  return {
    begin({ model, voice }) {
      talk = { actions: 0, answers: 0, costUsd: 0 };
      track("wren_talk_started", { wren_model: model, wren_voice: voice });
    },
    end(talkMs, reason) {
      if (!talk) return;
      const { actions, answers, costUsd } = talk;
      talk = null;
      track("wren_talk_ended", {
        duration_ms: countOf(talkMs),
        action_count: actions,
        answer_count: answers,
        cost_usd: Math.round(costUsd * 1e6) / 1e6,
        reason: ENDS.includes(textOf(reason)) ? reason : "user",
      });
    },
    spent(costUsd) {
      if (talk) talk.costUsd += costUsd;
    },
    answered() {
      if (talk) talk.answers++;
    },
    acted({ kind, action, ok }) {
      const isSwitch = kind === "switch" || kind === "switch-offer";
      if (kind !== "action" && !isSwitch) return;
      if (talk) talk.actions++;
      const known = VOICE_ACTIONS.find((name) => name === action) ?? "other";
      track("wren_action_completed", {
        wren_action: isSwitch ? "switch_chat" : known,
        success: ok !== false,
      });
    },
  };
}
