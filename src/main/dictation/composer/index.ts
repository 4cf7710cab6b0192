/** Dictating into the app's own message box, from its microphone button or with the key. */

import { zpAgent } from "../../../common/contract/agents.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Rect } from "../../../platform/desktop.ts";
import type { Backend } from "../../backend/index.ts";
import type { Host } from "../../base/host.ts";
import { messageOf, type PageRegistry } from "../../base/page-registry.ts";
import type { FocusTrace } from "../focus-trace.ts";
import type { DictationSurfaces } from "../surfaces/index.ts";
import { usableRect } from "../surfaces/placement.ts";
import { createFocusSync } from "./focus-sync.ts";

const QUICK_MS = 1500;
const START_MS = 3000;

type Answer = { ok: boolean; error?: string };

export interface ComposerParts {
  backend: Pick<Backend, "activity" | "backendRequest" | "onSignInChecked" | "status">;
  surfaces: Pick<DictationSurfaces, "dictateIntoApp" | "endDictationIntoApp" | "isDictatingIntoApp">;
  mayShow(): boolean;
  trace: Pick<FocusTrace, "note">;
}

export function createComposerDictation(
  { clock, mainWindow }: Pick<Host, "clock" | "mainWindow">,
  { backend, surfaces, mayShow, trace }: ComposerParts,
) {
  async function tellFocus(isFocused: boolean): Promise<boolean> {
    const path = `/api/own-text-field?focused=${isFocused}`;
    const { status, data } = await backend.backendRequest("POST", path, null, QUICK_MS);
    return status === 200 && fieldsOf(data).focused === isFocused;
  }

  const focusSync = createFocusSync(clock, tellFocus);

  async function followFocus(): Promise<void> {
    await backend.backendRequest("POST", "/api/focus-follow?enabled=true", null, QUICK_MS);
  }

  backend.status.onChange((status) => {
    focusSync.setReady(status === "ready");
    // A backend that was started again no longer follows the focus.
    if (status === "ready") void followFocus();
  });

  // This also comes with every health check. So a value that could not be sent is tried again.
  backend.onSignInChecked(() => focusSync.setReady(backend.status.current() === "ready"));

  /** The page's frame on the screen. Null when any part of it can't be trusted. */
  function frameOnScreen(sent: unknown): Rect | null {
    const frame = usableRect(sent);
    const [window, page] = [mainWindow.window(), mainWindow.dashboard()];
    if (!frame || !window || !page) return null;
    const { x, y } = window.getBounds();
    const zoom = 1.2 ** page.zoomLevel();
    return usableRect({
      x: x + frame.x * zoom,
      y: y + frame.y * zoom,
      width: frame.width * zoom,
      height: frame.height * zoom,
    });
  }

  async function start(frame: unknown): Promise<Answer> {
    if (surfaces.isDictatingIntoApp() || backend.activity().dictationState !== "idle")
      return { ok: false, error: "Finish the current dictation first." };
    if (!mayShow()) {
      const error = "Turn dictation on in Settings and wait for the speech model to be ready.";
      return { ok: false, error };
    }
    surfaces.dictateIntoApp(frameOnScreen(frame));
    const error = await startInBackend().catch((error) => messageOf(error) || "Dictation could not start.");
    if (!error) return { ok: true };
    surfaces.endDictationIntoApp();
    return { ok: false, error };
  }

  /** Why the backend didn't start the dictation, for the user. Null when it runs. */
  async function startInBackend(): Promise<string | null> {
    if (!(await tellFocus(true))) return "The dictation engine could not focus the message box.";
    const { status, data } = await backend.backendRequest("POST", "/api/dictation/start", null, START_MS);
    if (status === 200 && fieldsOf(data).started === true) return null;
    return "Dictation could not start. Check the microphone and Active switch in Settings.";
  }

  return {
    stop: focusSync.stop,
    registerOperations(registry: PageRegistry): void {
      registry.onNotice(zpAgent.members.setComposerFocus, (_, sent) => {
        const isFocused = sent === true;
        trace.note("chat-box-focus", `focused=${+isFocused}`);
        focusSync.update(isFocused);
      });
      registry.handle(zpAgent.members.startDictation, (_, frame) => start(frame), { refused: { ok: false } });
    },
  };
}
