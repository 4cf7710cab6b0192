import { ownState } from "../../model/own-state.ts";

const last = ownState(() => ({ rename: undefined as (() => void) | undefined }));

/**
 * A click on a row. The first one can move the rows, so that the second lands on another: a double click is meant for
 * the row that was clicked first.
 */
export function clickRow({ detail }: MouseEvent, press: () => unknown, rename?: () => void): void {
  const first = detail === 2 ? last.rename : undefined;
  last.rename = rename;
  document.addEventListener("mousedown", forgetUnlessSecond, { capture: true, once: true });
  if (first) first();
  else press();
}

/** The system knows how far apart its user's double clicks may be. Any other press begins something new. */
function forgetUnlessSecond({ detail }: MouseEvent): void {
  if (detail !== 2) last.rename = undefined;
}
