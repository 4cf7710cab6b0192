/** Plays the open meeting's recording. The line of turns shows who speaks when, and is the way to another moment. */
import type { MeetingDetail } from "../../../common/contract/records/meetings.ts";
import { meetingDuration } from "../../../common/rules/meetings/formats.ts";
import type { MeetingTurn } from "../../../common/rules/meetings/transcript.ts";
import { turnStretches } from "../../../common/rules/meetings/turn-stretches.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { playbackFileUrl } from "../../shared/playback.ts";
import { productEvent } from "../../shared/product-events.ts";
import { speakerColor } from "./speaker-look.ts";

const SPEEDS = [1, 1.25, 1.5, 2];
/** A shorter file holds no recording. */
const SHORTEST_S = 0.5;

export interface PlayerParts {
  turns(): readonly MeetingTurn[];
  /** Called with the moment that is being heard, or with null when nothing can be played. */
  movedTo(ms: number | null): void;
  /** Called when the player has become ready, or is no longer. */
  changed(): void;
}

export interface MeetingPlayer {
  element: HTMLElement;
  isReady(): boolean;
  /** If the sound is still the same, it keeps playing. */
  setUp(meeting: MeetingDetail): Promise<void>;
  stop(): void;
  seek(ms: number): void;
  playFrom(ms: number): void;
  drawTurns(): void;
}

interface Loaded {
  key: string;
  /** Older meetings have a track for each side of the call. The time of the first one counts. */
  tracks: HTMLAudioElement[];
  isReady: boolean;
  /** Whether it has played since the last pause, for analytics. */
  hasSounded: boolean;
}

export function createPlayer({ turns, movedTo, changed }: PlayerParts): MeetingPlayer {
  let loaded: Loaded | null = null;
  let speed = 1;
  let isHeld = false;

  const play = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn",
      "data-tip": "Play recording",
      "aria-label": "Play recording",
      click: toggle,
    },
    iconElement("play"),
  );
  const now = h("span", { class: "meeting-time" }, "0:00");
  const total = h("span", { class: "meeting-time" }, "0:00");
  const slider = h("input", {
    type: "range",
    min: 0,
    max: 0,
    step: 0.1,
    value: 0,
    "aria-label": "Position in recording",
    pointerdown: () => {
      isHeld = true;
    },
    pointerup: () => {
      isHeld = false;
    },
    input: () => seek(Number(slider.value) * 1000),
  });
  const line = h("div", { class: "meeting-line" }, h("i"), h("i", { class: "is-played" }), slider);
  const speedButton = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm t-btn--plain", "data-tip": "Playback speed", click: nextSpeed },
    "1×",
  );
  const element = h(
    "div",
    { class: "meeting-dock", role: "group", "aria-label": "Recording", hidden: true },
    play,
    now,
    line,
    total,
    speedButton,
  );

  async function setUp({ meeting, audio }: MeetingDetail): Promise<void> {
    const { mix, mic, sys } = audio ?? {};
    const key = [meeting.id, mix, mic, sys].join("|");
    if (loaded?.key === key) return;
    stop();
    const paths = (mix ? [mix] : [sys, mic]).filter((path): path is string => Boolean(path));
    if (paths.length === 0) return;
    const own: Loaded = { key, tracks: [], isReady: false, hasSounded: false };
    loaded = own;
    const addresses = (await Promise.all(paths.map(playbackFileUrl))).filter(Boolean);
    if (loaded !== own || addresses.length === 0) return;
    own.tracks = addresses.map((address) => {
      const track = new Audio(address);
      track.preload = "metadata";
      return track;
    });
    follow(own);
  }

  /**
   * Handles the events of the first track. A player that was replaced may still report one more, which is
   * ignored.
   */
  function follow(own: Loaded): void {
    const [master, ...others] = own.tracks as [HTMLAudioElement, ...HTMLAudioElement[]];
    const on = (type: string, act: () => void) =>
      master.addEventListener(type, () => loaded === own && act());
    on("loadedmetadata", () => {
      if (!Number.isFinite(master.duration) || master.duration < SHORTEST_S) return;
      slider.max = String(master.duration);
      own.isReady = true;
      applySpeed();
      drawTurns();
      drawTime();
      changed();
    });
    on("play", drawButton);
    on("playing", () => {
      if (!own.hasSounded) productEvent("meeting_action_completed", { operation: "play", item_count: 1 });
      own.hasSounded = true;
    });
    on("pause", () => {
      own.hasSounded = false;
      drawButton();
    });
    on("ended", () => {
      for (const track of others) track.pause();
      drawButton();
    });
    on("timeupdate", () => {
      drawTime();
      movedTo(master.currentTime * 1000);
    });
    master.load();
  }

  const master = () => (loaded?.isReady ? loaded.tracks[0] : undefined);

  function toggle(): void {
    const leader = master();
    if (!leader || !loaded) return;
    const isPaused = leader.paused;
    for (const track of loaded.tracks) {
      if (!isPaused) track.pause();
      else {
        if (track !== leader) track.currentTime = leader.currentTime;
        track.play().catch(() => {});
      }
    }
  }

  function seek(ms: number): void {
    if (!master() || !loaded) return;
    const target = Math.max(0, ms / 1000);
    for (const track of loaded.tracks) track.currentTime = target;
    drawTime();
    movedTo(target * 1000);
  }

  function nextSpeed(): void {
    speed = SPEEDS[(SPEEDS.indexOf(speed) + 1) % SPEEDS.length]!;
    setText(speedButton, `${speed}×`);
    applySpeed();
  }

  function applySpeed(): void {
    for (const track of loaded?.tracks ?? []) track.playbackRate = speed;
  }

  function drawButton(): void {
    const isPlaying = master()?.paused === false;
    play.replaceChildren(iconElement(isPlaying ? "pause" : "play"));
    play.ariaPressed = String(isPlaying);
  }

  function drawTime(): void {
    const { currentTime = 0, duration = 0 } = master() ?? {};
    setText(now, meetingDuration(currentTime * 1000));
    setText(total, meetingDuration(duration * 1000));
    line.style.setProperty("--at", String(duration > 0 ? Math.min(1, currentTime / duration) : 0));
    if (!isHeld) slider.value = String(currentTime);
    slider.ariaValueText = `${now.textContent} of ${total.textContent}`;
  }

  /** Draws all turns as one background image. A long call has too many of them for an element each. */
  function drawTurns(): void {
    const stops = turnStretches(turns(), (master()?.duration ?? 0) * 1000).flatMap(({ label, from, to }) => [
      `transparent ${percent(from)}`,
      `${speakerColor(label)} ${percent(from)} ${percent(to)}`,
      `transparent ${percent(to)}`,
    ]);
    line.style.setProperty(
      "--turns",
      stops.length > 0 ? `linear-gradient(to right, ${stops.join(", ")})` : "none",
    );
  }

  function stop(): void {
    const left = loaded;
    loaded = null;
    for (const track of left?.tracks ?? []) {
      track.pause();
      track.removeAttribute("src");
      track.load();
    }
    drawButton();
    movedTo(null);
    changed();
  }

  return {
    element,
    isReady: () => loaded?.isReady === true,
    setUp,
    stop,
    seek,
    playFrom(ms) {
      seek(ms);
      if (master()?.paused) toggle();
    },
    drawTurns,
  };
}

const percent = (part: number) => `${(part * 100).toFixed(3)}%`;
