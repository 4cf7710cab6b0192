/** Plays one sound file at a time, from the button of its row. */
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { playbackFileUrl } from "../../shared/playback.ts";
import { productEvent } from "../../shared/product-events.ts";
import { showToast } from "../../shared/toast.ts";

export interface Sound {
  id: string;
  name: string;
  /** Empty when the backend has no file. */
  path: string;
}

export interface SoundPlayer {
  /** When a list is drawn anew, the button of the playing row still shows "Pause". */
  buttonFor(sound: Sound): HTMLButtonElement;
  /** With an id, stops only if that sound is playing. */
  stop(id?: string): void;
}

export function createSoundPlayer(): SoundPlayer {
  let playing: { sound: Sound; audio: HTMLAudioElement } | null = null;
  /**
   * Counts the presses. If another one comes, or the page is left, while a file is looked up, it isn't
   * played.
   */
  let asked = 0;
  /** The newest button of each sound. The list may be drawn anew while a file is looked up. */
  const buttons = new Map<string, HTMLButtonElement>();

  function draw({ id, name }: Sound, isPlaying: boolean): void {
    const button = buttons.get(id)!;
    const word = isPlaying ? "Pause" : "Play";
    button.dataset.tip = word;
    button.ariaLabel = `${word} ${name}`;
    button.classList.toggle("is-playing", isPlaying);
    button.replaceChildren(iconElement(isPlaying ? "pause" : "play", 14));
  }

  function stop(id?: string): void {
    if (!id) asked++;
    if (!playing || (id && playing.sound.id !== id)) return;
    const { sound, audio } = playing;
    playing = null;
    audio.pause();
    audio.removeAttribute("src");
    draw(sound, false);
  }

  async function toggle(sound: Sound): Promise<void> {
    const wasPlaying = playing?.sound.id === sound.id;
    stop();
    if (wasPlaying) return;
    const press = asked;
    const url = sound.path && (await playbackFileUrl(sound.path));
    if (press !== asked) return;
    if (!url) return showToast("Audio file not found", "error");
    const audio = new Audio(url);
    const own = { sound, audio };
    playing = own;
    draw(sound, true);
    const fail = (why: string) => {
      if (playing !== own) return;
      stop();
      showToast(why, "error");
    };
    audio.addEventListener("ended", () => playing === own && stop());
    audio.addEventListener("error", () => fail("Audio file unreadable"));
    try {
      await audio.play();
      if (playing === own)
        productEvent("file_transcription_action_completed", { operation: "play", item_count: 1 });
    } catch {
      fail("Could not play audio");
    }
  }

  return {
    stop,
    buttonFor(sound) {
      const button = h("button", {
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        click: () => toggle(sound),
      });
      buttons.set(sound.id, button);
      draw(sound, playing?.sound.id === sound.id);
      return button;
    },
  };
}
