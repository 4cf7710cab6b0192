/**
 * The lines under a project or a row open and shut as one block. A fold is only a record of when it began and from
 * where, so a drawing in the middle of it goes on from the same point.
 */
import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import { ownState } from "../../model/own-state.ts";
import type { Fold, Line } from "./lines.ts";

const FOLD_MS = 200;

/** Only the sidebar follows it, so a fold loses no frame to the rest of the view. */
export const FOLDS = Symbol("folds");

const folds = ownState(() => ({ byKey: new Map<string, Fold>() }));

/** A fold that still moves turns round where it is. */
export function startFold(key: string, isOpening: boolean): void {
  const [start, duration] = [performance.now(), reducedMotion() ? 0 : FOLD_MS * motionScale()];
  const to = Number(isOpening);
  const from = folds.byKey.get(key)?.share() ?? 1 - to;
  const left = () => Math.max(0, 1 - (performance.now() - start) / duration) || 0;
  folds.byKey.set(key, {
    isOpening,
    isOver: () => left() === 0,
    share: () => to + (from - to) * left() ** 3,
  });
}

/** The lines of a block: none while it is shut, and marked with their fold while it moves. */
export function foldedLines(key: string, isOpen: boolean, linesOf: () => Line[]): Line[] {
  const fold = folds.byKey.get(key);
  if (!fold || fold.isOver() || fold.isOpening !== isOpen) {
    folds.byKey.delete(key);
    return isOpen ? linesOf() : [];
  }
  return linesOf().map((line, index, { length }) => ({
    ...line,
    folds: [...(line.folds ?? []), { fold, index, length }],
  }));
}
