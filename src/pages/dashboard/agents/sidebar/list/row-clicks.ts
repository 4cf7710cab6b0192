import { ownState } from "../../model/own-state.ts";

/** The longest that a system lets the two clicks of a double click lie apart. */
const DOUBLE_CLICK_MS = 900;

const last = ownState(() => ({
  at: Number.NEGATIVE_INFINITY,
  rename: undefined as (() => void) | undefined,
}));

/**
 * A click on a row. The first one can move the rows, so that the second lands on another: a double click is meant for
 * the row that was clicked first.
 */
export function clickRow({ detail, timeStamp }: MouseEvent, press: () => unknown, rename?: () => void): void {
  const first = detail === 2 && timeStamp - last.at < DOUBLE_CLICK_MS ? last.rename : undefined;
  Object.assign(last, { at: timeStamp, rename });
  if (first) first();
  else press();
}
