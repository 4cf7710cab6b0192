/**
 * Answers `tamsel-mac`. Any chat may read the screen, but only one at a time may act, and a chat that the user stopped
 * gets nothing more until the user writes to it.
 */
import type { Answer, Done } from "../../../common/contract/answers.ts";
import type { ControlEnd } from "../../../common/contract/records/voice.ts";
import { type Fields, fieldsOf, jsonOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { WrenControl } from "../control/control.ts";
import { isGiven } from "../control/steps.ts";
import type { WrenScreen } from "../screen/screen.ts";
import { readText } from "./read-text.ts";

/** How long a chat counts as working a job that Wren handed it. */
const GRANT_MS = 15 * 60_000;

const ACTING = ["open", "press", "click", "menu", "drag", "type", "key", "scroll"];
const LISTING = ["list", "read", "find"];
export const LOOKING: readonly string[] = ["see", ...LISTING];
const COMMANDS = ["done", ...LOOKING, ...ACTING];
const ARGUMENTS = [
  "where",
  "app",
  "url",
  "text",
  "keys",
  "direction",
  "n",
  "to",
  "x",
  "y",
  "x2",
  "y2",
  "count",
];

const USER_STOPS: Partial<Record<ControlEnd, string>> = {
  stop: "pressed Stop",
  esc: "pressed Esc",
  mouse: "moved the mouse",
};

const BUSY =
  "Another chat or Wren is using the Mac right now. Do not act until it is done; read and find still work. Try again in a minute, or tell the user the Mac is busy.";
const NO_CHAT = "tamsel-mac works only inside a Tamsel agent chat.";

export interface MacReply {
  ok: boolean;
  /** What the command prints. */
  text: string;
}

export interface WorkerParts {
  clock: Pick<Clock, "now">;
  control: Pick<WrenControl, "step" | "end" | "isActive">;
  capture: WrenScreen["capture"];
  /** The path of a new file for a screenshot. */
  newDrop(name: string): Promise<string>;
  /** Writes a file that only the user can read. */
  writeFile(file: string, bytes: Uint8Array): Promise<void>;
}

interface ChatState {
  /** The numbered list that the chat's last read made. */
  list?: unknown;
  /** Until when the chat counts as working a job of Wren's. */
  wrenUntil?: number | undefined;
  /** How the user has stopped the chat. */
  stopped?: string | undefined;
}

const refusal = (text: string): MacReply => ({ ok: false, text });

export function createWrenMacWorker(parts: WorkerParts) {
  const { clock, control, capture, newDrop, writeFile } = parts;
  const chats = new Map<string, ChatState>();
  /** The chats that have acted since the control came on. */
  const actors = new Set<string>();

  function stateOf(chatId: string): ChatState {
    const state = chats.get(chatId) ?? {};
    chats.set(chatId, state);
    return state;
  }

  const isStopped = (chatId: string) => Boolean(chats.get(chatId)?.stopped);
  const isWrenJob = (chatId: string) => (chats.get(chatId)?.wrenUntil ?? 0) > clock.now();

  async function handle({ chat, command: asked, args: given }: Fields): Promise<MacReply> {
    const [chatId, command, args] = [textOf(chat), textOf(asked), fieldsOf(given)];
    if (!chatId) return refusal(NO_CHAT);
    if (isStopped(chatId)) return stopText(chatId);
    if (!COMMANDS.includes(command)) return refusal(`Unknown command "${command}". Run tamsel-mac help.`);
    const acts = ACTING.includes(command);
    if (acts && control.isActive() && !actors.has(chatId)) return refusal(BUSY);
    if (command === "see") return screenshot();
    if (command === "done") return handOver(chatId);

    const state = stateOf(chatId);
    const step: Record<string, unknown> = { step: command === "find" ? "read" : command };
    for (const name of ARGUMENTS) if (isGiven(args[name])) step[name] = args[name];
    if (["press", "menu", "drag"].includes(command) || (command === "scroll" && isGiven(step.n))) {
      if (!isGiven(state.list))
        return refusal(`Run tamsel-mac read first, then ${command} a number from that read.`);
      step.list = state.list;
    }
    const words = command === "find" ? textOf(args.words) : "";
    if (command === "find" && !words.trim()) return refusal("Say what to find: tamsel-mac find Reply");
    const lists = LISTING.includes(command);
    if (lists) state.list = undefined;

    if (acts) actors.add(chatId);
    const answer = await carryOut(step, isWrenJob(chatId) ? "Wren" : "A Tamsel agent");
    if (isStopped(chatId)) return stopText(chatId);
    // A step that was refused before the bar opened doesn't count as acting.
    if (acts && !control.isActive()) actors.delete(chatId);
    if (lists && answer.ok !== false) state.list = answer.list;
    return replyTo(command, answer, words);
  }

  async function carryOut(step: Fields, who: string): Promise<Fields> {
    try {
      return fieldsOf(await control.step(step, { agent: true, who }));
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  }

  function replyTo(command: string, answer: Fields, words: string): MacReply {
    if (answer.needsMacAccess)
      return refusal(
        `Tamsel has no Accessibility access. Stop and answer: turn on ${appOf(answer)} in System Settings, Privacy and Security, Accessibility.`,
      );
    if (answer.needsConfirm)
      return refusal(
        `This step sends, buys or deletes something (${textOf(answer.what) || command}), which only the user may do. Do not do it and do not find another way around it. Stop and end with one short sentence saying this last step is theirs to do.`,
      );
    const ok = answer.ok !== false;
    if (ok && (command === "read" || command === "find")) return { ok, text: readText(answer, words) };
    const { controlling: _, ...told } = answer;
    return { ok, text: jsonOf(told) };
  }

  function stopText(chatId: string): MacReply {
    return refusal(
      `The user ${chats.get(chatId)?.stopped}, which stops you. Do not use the Mac again until the user writes to you. End with one short sentence saying you stopped because they took over.`,
    );
  }

  function handOver(chatId: string): MacReply {
    if (actors.has(chatId)) control.end("done");
    const tell = isWrenJob(chatId) ? " Now end with one short sentence for Wren to say." : "";
    return { ok: true, text: `The Mac is handed back.${tell}` };
  }

  async function screenshot(): Promise<MacReply> {
    const shot = await capture({ agent: true });
    if (!shot.ok)
      return refusal(
        shot.needsMacAccess
          ? `Tamsel has no Screen Recording access. Stop and answer: turn on ${appOf(shot)} in System Settings, Privacy and Security, Screen and System Audio Recording.`
          : shot.error || "Could not take a screenshot. Try again.",
      );
    const { png, width, height, bounds, perPixel } = shot;
    let file: string;
    try {
      file = await newDrop("screen.png");
      await writeFile(file, png);
    } catch (error) {
      return refusal(`The screenshot could not be saved (${messageOf(error)}).`);
    }
    const k = perPixel || 1;
    const times = k === 1 ? "" : ` * ${k}`;
    const rule = `One pixel is ${k === 1 ? "one screen point" : `${k} screen points`}: click x = ${bounds.x} + pixel x${times}, y = ${bounds.y} + pixel y${times}.`;
    return {
      ok: true,
      text: `Screenshot of the display under the mouse (${width} x ${height} pixels) saved to ${file}. Open it to look. ${rule} Prefer read and press when the item is numbered; click a spot only when it is not.`,
    };
  }

  return {
    handle,
    isStopped,
    isWrenJob,

    /** Called when Wren hands the chat a job. */
    grant(chatId: string): Done {
      if (!chatId) return { ok: false, error: "No chat." };
      chats.set(chatId, { wrenUntil: clock.now() + GRANT_MS });
      return { ok: true };
    },
    /** Ends Wren's job in the chat, which can still use the Mac like any other. */
    revoke(chatId: string): { ok: true } {
      const state = chats.get(chatId);
      if (state) state.wrenUntil = undefined;
      return { ok: true };
    },
    /** Called when the user has written in the chat. */
    handBack(chatId: string): Answer {
      if (!chatId) return { ok: false, error: "No chat." };
      const state = chats.get(chatId);
      if (state) state.stopped = undefined;
      return { ok: true };
    },
    controlEnded(reason: ControlEnd): void {
      const how = USER_STOPS[reason];
      if (how) for (const chatId of actors) stateOf(chatId).stopped = how;
      actors.clear();
    },
    isActing: (chatId: string) => actors.has(chatId),
    forget: (chatId: string) => void chats.delete(chatId),
  };
}

const appOf = ({ appName }: { appName?: unknown }) => textOf(appName) || "Tamsel";
