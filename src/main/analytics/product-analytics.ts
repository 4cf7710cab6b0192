/**
 * Times of use: a session begins with the user's first input and ends 30 minutes after the last. Its length and what
 * was done in it are told once a minute, and every event of the app is counted to the session in which it happened.
 */
import { randomUUID } from "node:crypto";
import type { ProductEvent } from "../../common/rules/analytics/events.ts";
import { type Fields, numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { Analytics, EventOptions } from "../base/analytics.ts";
import type { Clock } from "../base/clock.ts";

const IDLE_MS = 1_800_000;
const MINUTE_MS = 60_000;
const MOST_TICK_MS = 1000;

/** Work that the app starts by itself. It must not make somebody who is away count as present. */
const BACKGROUND_EVENTS: ReadonlySet<string> = new Set<ProductEvent>([
  "agent_cli_install_started",
  "agent_cli_install_completed",
  "agent_cli_install_failed",
  "agent_cli_update_completed",
  "agent_cli_update_failed",
  "app_recovery_completed",
  "app_update_available",
  "global_dictionary_changed",
  "shared_memory_index_completed",
]);

export type EndReason = "idle" | "lock" | "signout" | "quit";

export interface ProductAnalytics extends Analytics {
  /** The user has typed, pointed or spoken. */
  interaction(): void;
  /** Called once a second. `isActive`: the user looks at the window, and is not away from the computer. */
  tick(isActive: boolean, isHidden: (terminal: string) => boolean): void;
  endSession(reason: EndReason): void;
  /** The open session's id, or -1. */
  sessionId(): number;
  terminalInput(id: string): void;
  terminalEnded(id: string): void;
  /** Counts that a feature was shown, once in each session. */
  featureShown(props: Fields): boolean;
}

interface Session {
  readonly id: number;
  readonly shown: Set<string>;
  /** The next summary's number. */
  index: number;
  summedUpAt: number;
  activeMs: number;
  interactions: number;
  coreActions: number;
}

interface Terminal {
  readonly operationId: string;
  index: number;
  lastInput: number;
  summedUpAt: number;
  activeMs: number;
}

export function createProductAnalytics(
  clock: Clock,
  queue: (name: ProductEvent, props: Fields, options: EventOptions) => boolean,
): ProductAnalytics {
  const terminals = new Map<string, Terminal>();
  let session: Session | null = null;
  let lastInput = 0;
  let lastTick = 0;

  function track(
    name: ProductEvent,
    props: Record<string, unknown> = {},
    options: EventOptions = {},
  ): boolean {
    try {
      const { operationId, ...rest } = options;
      const isQueued = queue(
        name,
        operationId ? { ...props, operation_id: operationId } : props,
        BACKGROUND_EVENTS.has(name) ? { ...rest, sessionId: -1 } : rest,
      );
      if (isQueued && session && isCoreAction(name, props)) session.coreActions += 1;
      return isQueued;
    } catch {
      // Counting never gets in the way of what is counted.
      return false;
    }
  }

  function interaction(): void {
    const now = clock.now();
    if (now - lastInput >= IDLE_MS) endSession("idle");
    lastInput = now;
    if (!session) {
      session = {
        id: now,
        shown: new Set(),
        index: 0,
        summedUpAt: now,
        activeMs: 0,
        interactions: 0,
        coreActions: 0,
      };
      track("app_session_started", { entry_point: "dashboard" });
    }
    session.interactions += 1;
  }

  function sumUp(open: Session, reason: EndReason | "checkpoint"): void {
    const now = clock.now();
    if (reason !== "checkpoint" || open.activeMs || open.interactions || open.coreActions) {
      const props = {
        active_ms: open.activeMs,
        interaction_count: open.interactions,
        core_action_count: open.coreActions,
        checkpoint_index: open.index++,
        end_reason: reason,
      };
      // A session ends a minute after its last input at most, however late that is noticed.
      track(
        "app_session_summary",
        props,
        reason === "checkpoint" ? {} : { time: Math.min(now, lastInput + MINUTE_MS) },
      );
    }
    Object.assign(open, { activeMs: 0, interactions: 0, coreActions: 0, summedUpAt: now });
  }

  function endSession(reason: EndReason): void {
    if (reason === "quit" || reason === "signout") for (const id of [...terminals.keys()]) terminalEnded(id);
    if (!session) return;
    sumUp(session, reason);
    session = null;
  }

  function tick(isActive: boolean, isHidden: (terminal: string) => boolean): void {
    const now = clock.now();
    const passed = lastTick ? Math.min(now - lastTick, MOST_TICK_MS) : 0;
    lastTick = now;
    if (isActive && session && now - lastInput <= MINUTE_MS) session.activeMs += passed;
    for (const [id, terminal] of terminals) {
      if (isActive && !isHidden(id) && now - terminal.lastInput < MINUTE_MS) terminal.activeMs += passed;
      if (now - terminal.summedUpAt >= MINUTE_MS && terminal.activeMs > 0) sumUpTerminal(terminal);
    }
    if (!session) return;
    if (now - lastInput >= IDLE_MS) endSession("idle");
    else if (now - session.summedUpAt >= MINUTE_MS) sumUp(session, "checkpoint");
  }

  function terminalInput(id: string): void {
    interaction();
    const terminal = terminals.get(id);
    if (terminal) terminal.lastInput = clock.now();
    else {
      const now = clock.now();
      terminals.set(id, {
        operationId: randomUUID(),
        index: 0,
        lastInput: now,
        summedUpAt: now,
        activeMs: 0,
      });
    }
  }

  function terminalEnded(id: string): void {
    const terminal = terminals.get(id);
    if (terminal) sumUpTerminal(terminal);
    terminals.delete(id);
  }

  function sumUpTerminal(terminal: Terminal): void {
    const props = { active_ms: terminal.activeMs, checkpoint_index: terminal.index++ };
    track("terminal_session_summary", props, { operationId: terminal.operationId });
    Object.assign(terminal, { activeMs: 0, summedUpAt: clock.now() });
  }

  return {
    track,
    interaction,
    tick,
    endSession,
    sessionId: () => session?.id ?? -1,
    terminalInput,
    terminalEnded,
    featureShown(props) {
      const feature = textOf(props.feature_id);
      if (!feature || props.eligibility !== "enabled" || session?.shown.has(feature)) return false;
      session?.shown.add(feature);
      return track("feature_exposed", props);
    },
  };
}

/** Whether the event is what people use the app for, and was asked for by the user or their phone. */
function isCoreAction(name: ProductEvent, props: Fields): boolean {
  const { trigger = "user" } = props;
  if (trigger !== "user" && trigger !== "phone") return false;
  switch (name) {
    case "agent_turn_completed":
      return props.has_output === true;
    case "dictation_paste_completed":
    case "meeting_transcription_completed":
    case "file_transcription_completed":
      return numberOf(props.words) > 0;
    case "connector_tool_completed":
      return true;
    default:
      return false;
  }
}
