/** The half of the backend's stand-in that reads and uses other apps: a single window, with what a scenario puts in it. */
import { type Fields, textOf } from "../../src/common/rules/loose-json.ts";
import type { Half, Program } from "./half.ts";
import type { PlayedItem, PlayedWindow } from "./played-window.ts";

type Answer = Fields & { ok: boolean };

const NO_WINDOW = { ok: false, error: "A stand-in plays the backend, and it can't use other apps." };
/** A button with such a word takes a last step, which needs the user's yes. */
const FINAL = /\b(send|buy|delete)\b/i;

export function createMacHalf({ scenario }: Program): Half {
  let text = "";
  let items: PlayedItem[] = [];
  let list = 0;
  let focus: PlayedItem | undefined;

  /** Returns the scenario's window. When that has changed, its items are as the scenario has them. */
  function windowNow(): PlayedWindow | undefined {
    const played = scenario().mac;
    if (JSON.stringify(played) !== text) {
      text = JSON.stringify(played);
      items = structuredClone(played?.items ?? []);
      focus = undefined;
    }
    return played;
  }

  function read({ app, title, selected = "" }: PlayedWindow): Answer {
    list++;
    const lines = items.map(({ kind, name, value }, index) =>
      kind === "text" ? { text: name } : { n: index + 1, kind, name, ...(value && { value }) },
    );
    return { ok: true, app, front: true, selected, list, lines: [{ window: title }, ...lines] };
  }

  function press(n: unknown, from: unknown, confirmed: unknown): Answer {
    const item = items[Number(n) - 1];
    if (from !== list || !item) return { ok: false, error: "That number is from an older list. Read again." };
    if (FINAL.test(item.name) && confirmed !== true)
      return { ok: false, needsConfirm: true, what: `press ${item.name}` };
    if (item.kind === "field") focus = item;
    return { ok: true, pressed: item.name };
  }

  function take(step: Fields): Answer | { access: boolean } {
    const played = windowNow();
    if (step.step === "forget") {
      list++;
      return { ok: true };
    }
    if (!played) return NO_WINDOW;
    if (step.step === "access") return { access: !played.needsAccess };
    if (played.needsAccess) return { ok: false, needsAccess: true };
    if (step.step === "read" || step.step === "list") return read(played);
    if (step.step === "press") return press(step.n, step.list, step.confirmed);
    if (step.step === "type") {
      if (!focus) return { ok: false, error: "No field has the cursor." };
      focus.value = textOf(step.text);
      return { ok: true };
    }
    return { ok: false, error: `The stand-in's window takes no ${textOf(step.step)}.` };
  }

  return {
    routes: {
      "POST /api/wren/control": (_query, step) => take(step),
      "GET /api/context/wren-selection": () => ({
        text: windowNow()?.selected ?? "",
        app: windowNow()?.app ?? "",
      }),
    },
  };
}
