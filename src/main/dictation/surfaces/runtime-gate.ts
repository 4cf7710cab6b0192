/** Whether the pill may show at all: for somebody who is signed in and set up, once the speech model is loaded. */

import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Backend } from "../../backend/index.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { FlagFiles } from "../../base/flag-files.ts";

const MODEL_STATUS_MS = 2000;
const ASK_AGAIN_MS = 800;

export interface RuntimeGate {
  isOpen(): boolean;
  /** For the log. */
  text(): string;
  stop(): void;
}

export interface RuntimeGateParts {
  clock: Clock;
  flags: Pick<FlagFiles, "isOnboarded">;
  backend: Pick<Backend, "backendRequest" | "onEvent" | "onSignInChecked" | "status">;
  isChosen(): boolean;
  /** Called after every check, since the choice may have changed as well. */
  looked(): void;
}

export function createRuntimeGate({
  clock,
  flags,
  backend,
  isChosen,
  looked,
}: RuntimeGateParts): RuntimeGate {
  let isSignedIn = false;
  let isModelReady = false;
  /** The answer to an older question must not open the gate again. */
  let question = 0;
  let cancelNext: CancelTimer | undefined;

  const isBackendReady = () => backend.status.current() === "ready";

  function stop(): void {
    question++;
    cancelNext?.();
    isModelReady = false;
  }

  async function check(): Promise<void> {
    if (!isSignedIn || !isBackendReady() || !isChosen()) {
      stop();
      looked();
      return;
    }
    cancelNext?.();
    const asked = ++question;
    const { status, data } = await backend.backendRequest("GET", "/api/model/status", null, MODEL_STATUS_MS);
    if (asked !== question) return;
    isModelReady = status === 200 && Boolean(fieldsOf(data).ready);
    if (!isModelReady) cancelNext = clock.after(ASK_AGAIN_MS, check);
    looked();
  }

  backend.onSignInChecked((now) => {
    const isNews = now !== isSignedIn;
    isSignedIn = now;
    if (isNews || !isModelReady) void check();
  });
  backend.status.onChange(() => void check());
  backend.onEvent((event) => {
    if (event.type !== "model_progress") return;
    // While a model is being fetched, the one that was loaded is gone.
    if (event.done || event.error) void check();
    else {
      stop();
      looked();
    }
  });

  return {
    isOpen: () => isSignedIn && isBackendReady() && isModelReady && flags.isOnboarded(),
    text: () =>
      `gate(auth=${+isSignedIn} backend=${backend.status.current()} models=${+isModelReady} setup=${+flags.isOnboarded()})`,
    stop,
  };
}
