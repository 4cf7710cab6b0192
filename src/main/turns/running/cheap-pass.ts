/** A run of the app's own, which only reads a prompt and answers: a name, a suggestion, a note, a review. */
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { CHAT_GONE } from "../../chats/index.ts";
import { redactor } from "../../clis/variables/index.ts";
import { type AgentEvent, turnFailure } from "../../engine/index.ts";
import { chatRunEnv, passFolder } from "../launch/run-env.ts";
import { chatRedactor, createEventMasker } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import type { PassResult } from "./chat-passes.ts";

/** The kind of the pass that writes a chat's context note, after which its thread is replaced. */
export const NOTE_PASS = "context-note";

export interface CheapPass {
  /** What the pass is for, such as "title". */
  kind: string;
  /** A chat, whose CLI, login and folder the pass takes; or a model, on the active login unless one is named. */
  on: ChatAddress | { choiceId: string; cwd: string; loginId?: string };
  /** The model in the place of the cheap one. Of another CLI than the chat's, it runs on that CLI's active login. */
  choiceId?: string;
  /** "low" unless it is named. */
  effort?: string;
  fast?: boolean;
  ultrafast?: boolean;
  prompt: string;
  timeoutMs: number;
  /** Besides this, deleting its chat and quitting stop a pass. */
  stop?: AbortSignal;
  /** Hears what the run says while it says it, without the chat's secrets. */
  onEvent?(event: AgentEvent): void;
}

/** The pass never makes its chat busy, and sees none of the user's variables and nothing of a turn's launch. */
export async function cheapPass(services: TurnServices, pass: CheapPass): Promise<PassResult> {
  const { kind, on, prompt, timeoutMs, stop, onEvent, effort = "low", fast, ultrafast } = pass;
  const place = placeOf(services, on);
  if (!place) return { ...turnFailure(CHAT_GONE.error), texts: [] };
  const { chatId, cwd } = place;
  const choiceId = pass.choiceId ?? services.models.cheapChoiceFor(place.choiceId);
  const env =
    cliOf(choiceId) === cliOf(place.choiceId) ? place.env : services.profiles.envFor(cliOf(choiceId));
  const mask = createEventMasker({ redact: place.redact, stopped: stop });
  return services.passes.run(
    { chatId, kind, stop, onEvent: onEvent && ((event) => onEvent(mask(event))) },
    { choiceId, effort, fast, ultrafast, lean: true, cwd, env, timeoutMs },
    prompt,
  );
}

function placeOf(services: TurnServices, on: CheapPass["on"]) {
  if ("choiceId" in on)
    return {
      ...on,
      chatId: "",
      env: services.profiles.envFor(cliOf(on.choiceId), on.loginId),
      redact: redactor([]),
    };
  const chat = services.chats.readChat(on);
  return (
    chat && {
      chatId: chat.id,
      choiceId: chat.coderChoiceId,
      cwd: passFolder(services, on.repoPath, chat),
      env: chatRunEnv(services, on.repoPath, chat),
      redact: chatRedactor(services, on.repoPath, chat),
    }
  );
}
