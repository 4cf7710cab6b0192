/** The page's one talk: the state machine, joined to the browser's devices and to what the main process pushes. */
import { productEvent } from "../../shared/product-events.ts";
import { openLink, openMicrophone } from "./talk/browser-devices.ts";
import { tamselVoiceTap } from "./talk/mic-tap.ts";
import { createTalk, type Talk } from "./talk/talk.ts";
import { talkTools } from "./tools/index.ts";

export function openPageTalk(redraw: (note?: string) => void): Talk {
  const { zpAgent, zpVoice } = window;
  const talk = createTalk({
    clock: {
      now: Date.now,
      after(ms, run) {
        const timer = setTimeout(run, ms);
        return () => clearTimeout(timer);
      },
    },
    voice: zpVoice,
    tools: talkTools,
    openMicrophone,
    openLink,
    createMicTap: tamselVoiceTap.createMicTap,
    track: productEvent,
    redraw,
  });

  zpAgent.onChatEvent((event) => {
    if (event.kind === "turn-end") talk.turnEnded(event);
  });
  zpVoice.onEnd(() => talk.phase !== "off" && talk.stop("access_off"));
  zpVoice.reminders.onDue(talk.reminderDue);
  zpVoice.screen.onEvent(talk.screenEvent);
  zpVoice.control.onEvent(talk.controlEvent);
  zpVoice.onAppFront(talk.setFront);
  zpVoice.appFront().then(talk.setFront, () => {});
  followDictation(talk);
  window.addEventListener("tamsel:chat-shown", talk.chatShown);
  window.addEventListener("pagehide", () => talk.phase !== "off" && talk.stop("quit"));
  Object.assign(window, { tamselVoice: hookFor(talk) });
  return talk;
}

/**
 * Mutes Wren while the user dictates. The words are meant for a text field, and Wren might take them for a
 * request and act on it.
 */
function followDictation(talk: Talk): void {
  let isHeld = false;
  const hold = (isDictating: boolean) => {
    if (isDictating === isHeld || (isDictating && (talk.phase !== "live" || talk.flags.muted))) return;
    isHeld = isDictating;
    talk.setMuted(isDictating);
  };
  window.zpBackend.onEvent((event) => {
    if (event.type === "state") hold(event.state === "recording" || event.state === "locked");
    // If the backend ended during a dictation, that dictation is over.
    else if (event.type === "backend_ready") hold(false);
  });
  window.zpWindowsDictation.onChange(({ state }) => hold(state === "recording"));
}

/** Drives a talk by text, for a test or a person at the page's console. */
function hookFor(talk: Talk) {
  return {
    say: talk.say,
    heard: talk.heard,
    announce: (chatId: string) => talk.turnEnded({ chatId, ok: true }),
    get phase() {
      return talk.phase;
    },
    get lines() {
      return talk.lines;
    },
  };
}
