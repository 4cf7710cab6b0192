/** Wren's own hands on the Mac, one step at a time. A job of several steps goes to a chat instead. */
import type { Refusal } from "../../../../common/contract/answers.ts";
import type { ControlEnd, ControlStep } from "../../../../common/contract/records/voice.ts";
import { type Fields, textOf } from "../../../../common/rules/loose-json.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import type { TalkContext } from "../talk-tools.ts";
import { refuse, type ToolCall } from "./tool-call.ts";

const STEPS = ["list", "open", "press", "menu", "drag", "type", "key", "scroll"] as const;
const GIVEN = ["where", "app", "url", "n", "to", "text", "keys", "direction"] as const;

const END_NOTES: Record<ControlEnd, string> = {
  done: "Control ended.",
  stop: "The user pressed Stop.",
  esc: "The user pressed Esc.",
  mouse: "The user moved the mouse.",
  idle: "Nothing happened for a while.",
  talk: "The talk ended.",
  access: "Accessibility is off.",
};
const BY_THE_USER: ControlEnd[] = ["stop", "esc", "mouse"];

export function createWrenAct(now = Date.now) {
  let stop: { at: number; reason: ControlEnd } | null = null;
  /** The list of items that Wren was given last. The numbers in its steps refer to it. */
  let list: ControlStep["list"];

  const stopNote = (reason: ControlEnd) => END_NOTES[reason] ?? END_NOTES.done;

  /** After the user has stopped Wren, nothing is done on the Mac until they speak again. */
  function whyStopped(talk: TalkContext): Refusal | undefined {
    if (!stop || talk.heardSince(stop.at)) return undefined;
    return refuse(`${stopNote(stop.reason)} Do nothing more on the Mac until the user speaks.`);
  }

  return {
    stopNote,
    whyStopped,

    stopped(reason: ControlEnd): void {
      list = undefined;
      if (BY_THE_USER.includes(reason)) stop = { at: now(), reason };
    },

    reset(): void {
      stop = null;
      list = undefined;
    },

    async run({ args, text, talk, confirmations }: Omit<ToolCall, "host">): Promise<object> {
      const action = text("action");
      const { control } = window.zpVoice;
      if (action === "done") return answerOf(control.end("done"));
      const step = STEPS.find((known) => known === action);
      if (!step) return refuse("Use list, open, press, menu, drag, type, key, scroll or done.");
      const stopped = whyStopped(talk);
      if (stopped) return stopped;
      stop = null;

      const given = Object.fromEntries(GIVEN.flatMap((name) => (name in args ? [[name, args[name]]] : [])));
      const asked = { step, ...given, ...(list !== undefined && step !== "list" && { list }) } as ControlStep;
      const key = JSON.stringify(asked);
      const confirmed = args.confirmed === true && confirmations.allows("control", key, true, talk);
      const answer = await answerOf(control.step(confirmed ? { ...asked, confirmed } : asked));
      const facts: Fields = { ...answer };
      if (facts.list !== undefined) list = facts.list as ControlStep["list"];
      if (facts.needsConfirm === true) {
        confirmations.allows("control", key, false, talk);
        const say = `Should I ${textOf(facts.what) || "do that"}?`;
        return {
          ...facts,
          ok: false,
          say,
          note: "Say only the say field. Call the same step again with confirmed only after the user has said yes.",
        };
      }
      return { ...facts, ...whatIsMissing(facts) };
    },
  };
}

function whatIsMissing({ needsConsent, needsMacAccess, appName }: Fields): object {
  if (needsConsent)
    return {
      say: "To use your Mac, turn on Let Wren see your screen in Settings, under Wren.",
      note: "Say only the say field and wait. The user turns it on.",
    };
  if (needsMacAccess)
    return {
      say: `I opened System Settings. Turn on ${textOf(appName) || "Tamsel"} under Accessibility, and ask me again.`,
      note: "Say only the say field and wait.",
    };
  return {};
}
