/** The radio's button in the bar. Only a press starts the music, and the player's code is read at the first. */
import "./radio.css";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { here, onMac } from "../../../shared/platform-words.ts";
import { element } from "../model/frame.ts";
import { flashNote } from "../model/notes.ts";
import type { ViewPart } from "../model/view-part.ts";
import type { RadioPhase, RadioPlayer } from "./player.ts";

/** A hands-free take goes on after the key is let go. */
const MICROPHONE_OPEN = ["recording", "locked"];

/** The music is low while any of them is held. */
const lowFor = new Set<"dictation" | "voice">();
let player: RadioPlayer | undefined;

export const radio: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "button",
      {
        id: "agentCrumbRadio",
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        "data-tip": here("Radio (⌘R)"),
        "aria-label": onMac() ? "Radio (Command R)" : "Radio (Ctrl R)",
        "aria-pressed": "false",
        click: toggleRadio,
      },
      iconElement("radio"),
    ),
  ],
  start() {
    window.zpDash.onRadioToggle(toggleRadio);
    window.zpBackend.onEvent((event) => {
      if (event.type === "state") holdRadioLow("dictation", MICROPHONE_OPEN.includes(event.state));
      else if (event.type === "backend_offline") holdRadioLow("dictation", false);
    });
  },
};

export function holdRadioLow(reason: "dictation" | "voice", isHeld: boolean, fadeMs = 0): void {
  const wasLow = lowFor.size > 0;
  lowFor[isHeld ? "add" : "delete"](reason);
  if (wasLow !== lowFor.size > 0) player?.setLow(!wasLow, fadeMs);
}

async function toggleRadio(): Promise<void> {
  const { RadioPlayer } = await import("./player.ts");
  if (!player) {
    player = new RadioPlayer(new Audio(), paintRadio);
    player.setLow(lowFor.size > 0);
  }
  player.toggle();
}

function paintRadio(phase: RadioPhase): void {
  const button = element("agentCrumbRadio")!;
  button.dataset.phase = phase;
  button.ariaPressed = String(phase === "playing");
  if (phase === "error") flashNote("No radio station answers. Check this computer's connection.", "error");
}
