/**
 * Whatever acts on the user's Mac goes through here, one step at a time, to the backend program. While something acts,
 * the user sees a bar with Stop, and Esc or a move of the mouse ends it too.
 */

import type {
  AccessRefusal,
  ControlAnswer,
  ControlEnd,
  ControlEvent,
} from "../../../common/contract/records/voice.ts";
import { type Fields, fieldsOf, isFields, textOf } from "../../../common/rules/loose-json.ts";
import type { Point, Screen, Shortcuts } from "../../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { attempt } from "../../base/thrown.ts";
import type { AgentNotice, NoticeOptions } from "../../notifications/index.ts";
import { createAccessWatch } from "../access-watch.ts";
import { bodyOf, factsOf, isEscape, type StepFacts } from "./steps.ts";

const WATCH_MS = 50;
/** Points that the mouse may drift. */
const MOVE_PT = 6;
const IDLE_MS = 45_000;
/** The system may deliver the backend's own Esc a little late. */
const ESC_QUIET_MS = 400;
const ACCESS_STEP_MS = 6000;
const ESC = "Escape";

/** The reasons with which the bar closes and that don't mean Stop. A click has its own listener. */
const KEEPS_GOING = ["answered", "clicked", "failed"];

export const BAR = {
  title: "Wren is using your Mac",
  body: "Press Esc to stop.",
  action: "Stop",
  tone: "attention",
  lifeMs: 0,
} as const satisfies NoticeOptions;

export interface ControlParts {
  clock: Clock;
  screen: Pick<Screen, "all" | "cursor">;
  shortcuts: Pick<Shortcuts, "register" | "unregister">;
  /** The backend's answer to a step; undefined when there was none. */
  request(body: object, timeoutMs: number): Promise<unknown>;
  /** Why Wren can't be used here; empty when it can. Agents' steps don't ask. */
  refusal(): string;
  /** Whether the user lets Wren see the screen and use the Mac. */
  isAllowed(): boolean;
  promptAccess(): Promise<unknown>;
  openAccessSettings(): Promise<unknown>;
  showCard(card: NoticeOptions): AgentNotice;
  /** How the system's settings list the app. */
  appName: string;
  notify(event: ControlEvent): void;
  /** Called when the control has ended, after the page has heard of it. */
  onEnd(reason: ControlEnd): void;
}

export interface StepOptions {
  /** The step comes from a chat's agent and not from Wren's page. */
  agent?: boolean;
  /** Who acts, for the bar's title. */
  who?: string;
}

export type WrenControl = ReturnType<typeof createWrenControl>;

export function createWrenControl(parts: ControlParts) {
  const { clock, screen, shortcuts, request, notify, appName } = parts;
  /** What there is only while something acts. */
  let session: { bar?: AgentNotice | undefined; stopWatch: CancelTimer; stopIdle: CancelTimer } | undefined;
  /** Where the mouse should be. */
  let spot: Point | null = null;
  /** Grows with everything that makes an earlier reading of the mouse worthless. */
  let reading = 0;
  let ownMoves = 0;
  let ownEscapes = 0;
  let lastOwnEscape = Number.NEGATIVE_INFINITY;
  /** The step that waits for the user's yes. */
  let asked = "";

  const accessWatch = createAccessWatch(
    clock,
    async () => fieldsOf(await request({ step: "access" }, ACCESS_STEP_MS)).access === true,
    () => notify({ type: "access-on" }),
  );

  async function step(
    payload: unknown,
    { agent = false, who = "" }: StepOptions = {},
  ): Promise<ControlAnswer | AccessRefusal> {
    const given = fieldsOf(payload);
    const facts = factsOf(given.step);
    if (!facts) return { ok: false, error: `Unknown step ${textOf(given.step)}.` };
    const refusal = agent ? "" : parts.refusal();
    if (refusal) return { ok: false, error: refusal };
    if (!agent && !parts.isAllowed()) return { ok: false, needsConsent: true };
    const body = bodyOf(facts, given, displays());
    if (typeof body === "string") return { ok: false, error: body };

    const question = JSON.stringify(body);
    // A yes counts once, and only for the very step that the user was asked about.
    const confirmed = !agent && given.confirmed === true && asked === question;
    if (facts.acts) {
      asked = "";
      begin(who);
    }
    const data = await carryOut(confirmed ? { ...body, confirmed } : body, facts);

    if (data.needsAccess) {
      end("access");
      await parts.promptAccess().catch(() => {});
      await parts.openAccessSettings().catch(() => {});
      accessWatch.start();
      return { ok: false, needsMacAccess: true, appName };
    }
    if (data.needsConfirm === true && !agent && session) asked = question;
    if (session) restartIdle();
    return { ...data, ok: data.ok !== false, controlling: session !== undefined };
  }

  /** The backend's own moves and keys must not count as the user's. */
  async function carryOut(body: Fields, { timeoutMs, moves }: StepFacts): Promise<Fields> {
    const escapes = body.step === "key" && isEscape(body.keys);
    if (moves) {
      ownMoves++;
      reading++;
    }
    if (escapes) {
      ownEscapes++;
      lastOwnEscape = clock.steady();
      shortcuts.unregister(ESC);
    }
    try {
      const answer = await request(body, timeoutMs);
      return isFields(answer) ? answer : { ok: false, error: "The helper did not answer. Try again." };
    } finally {
      if (escapes) {
        ownEscapes--;
        lastOwnEscape = clock.steady();
        if (session) listenForEscape();
      }
      if (moves) {
        ownMoves--;
        if (session) void noteSpot();
      }
    }
  }

  function begin(who: string): void {
    if (session) {
      restartIdle();
      return;
    }
    session = { stopWatch: clock.every(WATCH_MS, watchMouse), stopIdle: () => {} };
    const own = session;
    void noteSpot();
    listenForEscape();
    restartIdle();
    const stop = () => void (session === own && end("stop"));
    try {
      own.bar = parts.showCard({
        ...BAR,
        ...(who && { title: `${who} is using your Mac` }),
        onClick: stop,
        onClose: (reason) => KEEPS_GOING.includes(reason) || stop(),
      });
    } catch {
      // The mouse and Esc still end it.
    }
    notify({ type: "started" });
  }

  function end(reason: ControlEnd = "done"): { ok: true; active: false; reason?: ControlEnd } {
    if (!session) return { ok: true, active: false };
    const { bar, stopWatch, stopIdle } = session;
    session = undefined;
    spot = null;
    reading++;
    asked = "";
    stopWatch();
    stopIdle();
    shortcuts.unregister(ESC);
    bar?.close("answered");
    request({ step: "forget" }, ACCESS_STEP_MS).catch(() => {});
    notify({ type: "stopped", reason });
    parts.onEnd(reason);
    return { ok: true, active: false, reason };
  }

  function restartIdle(): void {
    session!.stopIdle();
    session!.stopIdle = clock.after(IDLE_MS, () => end("idle"));
  }

  function listenForEscape(): void {
    if (ownEscapes > 0) return;
    const pressed = () => clock.steady() - lastOwnEscape < ESC_QUIET_MS || end("esc");
    shortcuts.register(ESC, pressed).catch(() => {});
  }

  async function noteSpot(): Promise<void> {
    const own = ++reading;
    spot = null;
    const at = await cursor();
    if (own === reading && session) spot = at;
  }

  async function watchMouse(): Promise<void> {
    if (ownMoves > 0 || !spot) return;
    const own = reading;
    const at = await cursor();
    if (own !== reading || !at || !spot) return;
    if (Math.hypot(at.x - spot.x, at.y - spot.y) > MOVE_PT) end("mouse");
  }

  const cursor = () => screen.cursor().catch(() => null);

  const displays = () => attempt(() => screen.all().map(({ bounds }) => bounds)) ?? [];

  return { step, end, isActive: () => session !== undefined, stopWaiting: accessWatch.stop };
}
