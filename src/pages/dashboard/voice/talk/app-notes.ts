/** What the app has Wren say on its own account: reminders, and what the user pressed outside the talk. */
import type { ControlEvent, DueReminder, ScreenEvent } from "../../../../common/contract/records/voice.ts";
import { inQuotes } from "../../../../common/rules/voice/in-quotes.ts";
import type { TalkContext } from "./context.ts";

const TRY_AGAIN_MS = 250;
const MAX_TRIES = 40;

export interface AppNotes {
  /** Tells the main process whether reminders can be said aloud, and says those that were missed. */
  setLive(on: boolean): void;
  /** Called when Wren's voice can be heard. */
  speechStarted(): void;
  reminderDue(reminder: DueReminder): void;
  screenEvent(event: ScreenEvent): void;
  controlEvent(event: ControlEvent): void;
}

export function createAppNotes(talk: TalkContext): AppNotes {
  const { clock, tools, voice } = talk.parts;

  /**
   * How far the missed reminders are that this talk was given. If it ends before they are said, the next talk
   * gets them again.
   */
  let missedAre: "said" | "waiting" | "asked for" = "said";

  /** Waits until Wren is free, but not for ever. `tellMore` is called just before the text is sent. */
  function sayWhenFree(
    text: string,
    { asked = () => {}, tellMore }: { asked?(): void; tellMore?(): void } = {},
    isSame = talk.sameTalk(),
    tries = 0,
  ): void {
    if (!isSame()) return;
    const { responding, speaking } = talk.flags;
    if ((responding || speaking) && tries < MAX_TRIES) {
      clock.after(TRY_AGAIN_MS, () => sayWhenFree(text, { asked, tellMore }, isSame, tries + 1));
      return;
    }
    tellMore?.();
    talk.tell(text);
    talk.ask({ onlySpeaks: tellMore !== undefined });
    asked();
  }

  const keepMissed = () => void voice.reminders.call({ action: "unsaid" }).catch(() => {});

  async function sayMissed(): Promise<void> {
    const isSame = talk.sameTalk();
    const answer = await voice.reminders.call({ action: "unheard" }).catch(() => null);
    const missed = answer?.ok && "reminders" in answer ? answer.reminders : [];
    if (missed.length === 0) return;
    if (!isSame()) return keepMissed();
    missedAre = "waiting";
    const [these, them] = missed.length === 1 ? ["this reminder", "it"] : ["these reminders", "them"];
    const items = missed.map((each) => inQuotes(each.text) + ("dueAt" in each ? ` (due ${each.dueAt})` : ""));
    sayWhenFree(
      `While no talk was on, ${these} came due: ${items.join("; ")}. Say ${them} now in one or two short sentences, starting with "While you were away".`,
      {
        asked() {
          missedAre = "asked for";
        },
      },
    );
  }

  return {
    setLive(on) {
      voice.reminders.live(on).catch(() => {});
      if (missedAre !== "said") keepMissed();
      missedAre = "said";
      if (on) void sayMissed();
    },

    speechStarted() {
      if (missedAre === "asked for") missedAre = "said";
    },

    reminderDue(reminder) {
      if (!reminder?.text) return;
      const { text } = reminder;
      if (!reminder.meeting) {
        sayWhenFree(
          `A reminder the user set is due now: ${inQuotes(text)}. Say it at once in one short sentence that starts with "Reminder:".`,
        );
        return;
      }
      // Anybody can send an invitation, so its title is not given as the app's words.
      const tellMore = () => talk.tellOthersWords("reminders", { ok: true, meeting: text });
      sayWhenFree(
        `A meeting in the user's calendar ${reminder.when?.toLowerCase() || "starts soon"}. The last result of reminders names it. Say it at once in one short sentence, like "Your call with Sam starts at three."`,
        { tellMore },
      );
    },

    screenEvent({ type }) {
      tools.look.reset();
      if (!talk.isLive()) return;
      if (type === "declined")
        talk.tell("The user closed the screen card or let it run out. Do not look unless they ask again.");
      else if (type === "allowed")
        sayWhenFree("The user clicked Allow on the screen card. Call look now to see what they meant.");
      else if (type === "access-on")
        sayWhenFree("Screen access is on now. Call look now to see what the user meant.");
    },

    controlEvent(event) {
      if (event.type === "stopped") tools.control.stopped(event.reason);
      if (!talk.isLive()) return;
      if (event.type === "access-on")
        sayWhenFree("Accessibility is on now. Carry on with what the user asked, with control.");
      else if (event.type !== "stopped") return;
      else if (event.reason === "idle")
        talk.tell("Control ended after a pause. The next control step takes it again.");
      else if (event.reason === "stop" || event.reason === "esc" || event.reason === "mouse")
        sayWhenFree(
          `${tools.control.stopNote(event.reason)} You no longer have control. Say you stopped, in a few words. Do not use control again unless the user asks.`,
        );
    },
  };
}
