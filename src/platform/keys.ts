export interface KeyPress {
  type: "down" | "up";
  /** "Escape", "a", "`". The same on every keyboard: see `common/rules/strokes.ts`. */
  key: string;
  alt: boolean;
  control: boolean;
  meta: boolean;
  shift: boolean;
  repeat: boolean;
}

/** Fields left out match anything. */
export type KeyPattern = Partial<KeyPress>;
