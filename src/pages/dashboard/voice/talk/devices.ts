/** What a talk needs of the browser. The talk itself touches no microphone, speaker or network. */

export interface Microphone {
  /** As the system calls it; may be empty. */
  readonly label: string;
  readonly stream: MediaStream;
  /** While it is off, the link stays and sends silence. */
  setOn(on: boolean): void;
  close(): void;
}

export interface LinkEvents {
  opened(): void;
  heard(event: unknown): void;
  lost(): void;
}

/** The link to the speech service: sound in both directions, and a channel for events. */
export interface Link {
  offer(): Promise<string>;
  accept(answer: string): Promise<void>;
  /** Dropped while the channel isn't open. */
  send(event: object): void;
  /** Sets the loudness of Wren's voice, from 0 to 1. */
  setVolume(level: number): void;
  close(): void;
}

/** The last half minute of the microphone, kept in memory only. */
export interface MicTap {
  /** How many ms of sound it has copied so far. */
  nowMs(): number;
  /** How loud the latest moment was, from 0 to 1. */
  level(): number;
  /** The speech between two moments of `nowMs`, without the quiet around it: 16 kHz, mono, 16-bit, in base64. */
  clip(fromMs: number, toMs: number): { pcm: string; seconds: number };
  close(): void;
}
