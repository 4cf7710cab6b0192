/** A run of the app's own, which only reads a prompt and answers: a name, a suggestion, a note, a review. */
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { CHAT_GONE } from "../../chats/index.ts";
import { redactor } from "../../clis/variables/index.ts";
import { type AgentEvent, type AgentOptions, turnFailure } from "../../engine/index.ts";
import { chatRunEnv, passFolder } from "../launch/run-env.ts";
import { chatRedactor, createEventMasker } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import type { PassResult } from "./chat-passes.ts";

/** The kind of the pass that writes a chat's context note, after which its thread is replaced. */
export const NOTE_PASS = "context-note";

export interface PassChat extends ChatAddress {
  /**
   * The model of the turn that the pass is about. By now the user may have chosen another agent for the next message,
   * and until that is sent, no other maker is told what was said.
   */
  answeredBy?: string;
}

/** What a pass runs on. */
export interface PassRun {
  /** A chat, whose CLI, login and folder the pass takes; or a model, on the active login unless one is named. */
  on: PassChat | { choiceId: string; cwd: string; loginId?: string };
  /** The model in the place of the cheap one. Of another CLI than the chat's, it runs on that CLI's active login. */
  choiceId?: string;
  /** "low" unless it is named. */
  effort?: string;
  fast?: boolean;
  ultrafast?: boolean;
  timeoutMs: number;
  /** Passes with one key come one after the other, and each may find its process started ahead. */
  aheadKey?: string;
}

export interface CheapPass extends PassRun {
  /** What the pass is for, such as "title". */
  kind: string;
  prompt: string;
  /** Besides this, deleting its chat and quitting stop a pass. */
  stop?: AbortSignal;
  /** Hears what the run says while it says it, without the chat's secrets. */
  onEvent?(event: AgentEvent): void;
}

/** The pass never makes its chat busy, and sees none of the user's variables and nothing of a turn's launch. */
export async function cheapPass(services: TurnServices, pass: CheapPass): Promise<PassResult> {
  const { kind, on, prompt, stop, onEvent } = pass;
  const place = placeOf(services, on);
  if (!place) return { ...turnFailure(CHAT_GONE.error), texts: [] };
  const { chatId } = place;
  const mask = createEventMasker({ redact: place.redact, stopped: stop });
  return services.passes.run(
    { chatId, kind, stop, onEvent: onEvent && ((event) => onEvent(mask(event))) },
    optionsFor(services, pass, place),
    prompt,
  );
}

/** Starts the CLI for a later pass with the same `aheadKey`, which then needs no start of its own. */
export async function startPassAhead(services: TurnServices, pass: PassRun): Promise<void> {
  const place = placeOf(services, pass.on);
  if (place) await services.passes.startAhead(optionsFor(services, pass, place));
}

function optionsFor(
  services: TurnServices,
  { choiceId: named, effort = "low", fast, ultrafast, timeoutMs, aheadKey }: PassRun,
  place: NonNullable<ReturnType<typeof placeOf>>,
): AgentOptions {
  const choiceId = named ?? services.models.cheapChoiceFor(place.choiceId);
  const cli = cliOf(choiceId);
  const env = cli === cliOf(place.choiceId) ? place.env : services.profiles.envFor(cli);
  return { choiceId, effort, fast, ultrafast, lean: true, cwd: place.cwd, env, timeoutMs, warmKey: aheadKey };
}

function placeOf(services: TurnServices, on: CheapPass["on"]) {
  if ("choiceId" in on)
    return {
      ...on,
      chatId: "",
      env: services.profiles.envFor(cliOf(on.choiceId), on.loginId),
      redact: redactor([]),
    };
  const stored = services.chats.readChat(on);
  if (!stored) return null;
  const chat = { ...stored, coderChoiceId: on.answeredBy || stored.coderChoiceId };
  return {
    chatId: chat.id,
    choiceId: chat.coderChoiceId,
    cwd: passFolder(services, on.repoPath, chat),
    env: chatRunEnv(services, on.repoPath, chat),
    redact: chatRedactor(services, on.repoPath, chat),
  };
}
