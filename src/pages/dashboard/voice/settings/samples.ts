/** The small buttons that let the user hear a voice. One plays at a time. */
import type { Voice } from "../../../../common/contract/records/voice.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { answerOf } from "../../../shared/main-answers.ts";

export interface SampleParts {
  /** Shows an error below the voices. An empty text removes the last one. */
  say(error: string): void;
  needsKey(): void;
}

export function createSamples({ say, needsKey }: SampleParts) {
  let current: { button: HTMLButtonElement; sound: HTMLAudioElement } | null = null;

  function draw(button: HTMLButtonElement, name: string, state: "" | "loading" | "playing"): void {
    const label = {
      "": `Play ${name}`,
      loading: `Making the ${name} sample`,
      playing: `Stop ${name}`,
    }[state];
    button.ariaLabel = label;
    button.dataset.tip = label;
    button.ariaPressed = String(state === "playing");
    button.replaceChildren(
      state === "loading" ? spinnerElement("") : iconElement(state === "playing" ? "stop" : "play", 14),
    );
  }

  function stop(): void {
    if (!current) return;
    const { button, sound } = current;
    current = null;
    sound.pause();
    draw(button, button.dataset.name!, "");
  }

  async function play(button: HTMLButtonElement, voice: Voice): Promise<void> {
    const wasOwn = current?.button === button;
    stop();
    if (wasOwn) return;
    const name = button.dataset.name!;
    const playing = { button, sound: new Audio() };
    current = playing;
    const isWanted = () => current === playing;
    const fail = (error: string) => {
      if (!isWanted()) return;
      stop();
      say(error);
    };
    draw(button, name, "loading");
    say("");

    const answer = await answerOf(window.zpVoice.sample(voice));
    if (!isWanted()) return;
    if (!answer.ok) {
      fail(answer.error || "Could not make the sample. Try again.");
      if ("needsKey" in answer && answer.needsKey) needsKey();
      return;
    }
    const { sound } = playing;
    const notPlayed = () => fail("The sample would not play. Try again.");
    sound.onended = () => isWanted() && stop();
    sound.onerror = notPlayed;
    sound.src = answer.url;
    draw(button, name, "playing");
    await sound.play().catch(notPlayed);
  }

  return {
    stop,
    button(voice: Voice, name: string): HTMLButtonElement {
      const button: HTMLButtonElement = h("button", {
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        "data-name": name,
        click: () => void play(button, voice),
      });
      draw(button, name, "");
      return button;
    },
  };
}
