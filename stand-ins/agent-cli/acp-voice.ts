/**
 * What the kept process and the one-shot run of the ACP stand-ins share: saved sessions, and playing one
 * message.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { isStaged } from "../frame.ts";
import { type Access, type Call, callOf, type Manners } from "./acp-manners.ts";
import { actionsFor } from "./answers.ts";
import { type PlainVoice, wholeVoice } from "./plain-turn.ts";
import { Failure, play, type Voice } from "./player.ts";
import { readScript, released } from "./script.ts";

export const TURN_COST_USD = 0.01;

/** Like those of the real CLIs, a session keeps its mode until it is told another. */
export interface Session {
  id: string;
  mode: string;
  answers: string[];
}

/** How the kept process or the one-shot run words what happens. */
export interface Speaker extends Pick<Voice, "signal" | "fragment" | "goDeaf"> {
  block?: Voice["block"];
  announce(call: Call): void;
  ask(call: Call): Promise<boolean>;
  ended(call: Call, outcome: "ran" | "denied" | "forbidden"): void;
}

class GivenUp extends Error {}

export function newSession({ modes }: Manners): Session {
  return { id: `ses_${randomUUID()}`, mode: modes[0] ?? "", answers: [] };
}

/** A session belongs to one login. Outside a test nothing is saved. */
export function savedSession(manners: Manners, id: string): Session | undefined {
  const file = sessionFile(manners, id);
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : undefined;
}

/** Returns the turn's stop reason. Throws a `Failure` when the turn ends in an error. */
export async function playMessage(
  text: string,
  { manners, session, access }: { manners: Manners; session: Session; access: Access },
  speaker: Speaker,
): Promise<string> {
  if (readScript()?.signedOut) throw new Failure(manners.signedOut);
  let answer = "";
  const voice: PlainVoice = {
    signal: speaker.signal,
    fragment: speaker.fragment,
    goDeaf: speaker.goDeaf,
    block(channel, whole) {
      if (channel === "text") answer = whole;
      speaker.block?.(channel, whole);
    },
    async useTool(action, work) {
      const call = callOf(action, `call_${randomUUID()}`);
      const verdict = action.ask ? "ask" : call.kind === "other" ? "run" : manners.verdict(call, access);
      speaker.announce(call);
      const allowed = verdict === "ask" ? await speaker.ask(call) : verdict === "run";
      if (allowed && action.runsUntil) await released(action.runsUntil, speaker.signal);
      if (allowed) await work();
      speaker.ended(call, allowed ? "ran" : verdict === "ask" ? "denied" : "forbidden");
      if (!allowed && verdict === "ask" && manners.afterDenial) throw new GivenUp();
      return allowed;
    },
    standingPrompt: () => String(access.meta.rules ?? ""),
  };

  const lean = !process.env.TAMSEL_MANAGED_TURN;
  const message = {
    text,
    lean,
    joined: false,
    first: session.answers.length === 0,
    readOnly: access.mode === "plan",
  };
  save(manners, session);
  try {
    await play(actionsFor(message, manners.product), wholeVoice(voice, manners));
    return "end_turn";
  } catch (error) {
    if (speaker.signal.aborted) return "cancelled";
    if (error instanceof GivenUp) return manners.afterDenial ?? "";
    throw error;
  } finally {
    session.answers.push(answer);
    save(manners, session);
  }
}

function save(manners: Manners, session: Session): void {
  if (!isStaged()) return;
  const file = sessionFile(manners, session.id);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(session));
}

function sessionFile({ loginVariable }: Manners, id: string): string {
  return join(process.env[loginVariable] || homedir(), "stand-in-sessions", `${id}.json`);
}
