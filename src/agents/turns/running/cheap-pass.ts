/** A short run on a CLI's cheap model, for the app's own small questions: a name, a suggestion, a note. */
import type { ChatAddress } from "../../../contract/records/chat.ts";
import { cliOf } from "../../../rules/agents/agent-clis.ts";
import { CHAT_GONE } from "../../chats/index.ts";
import { chatRunEnv, passFolder } from "../launch/run-env.ts";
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
  prompt: string;
  timeoutMs: number;
  /** Besides this, deleting its chat and quitting stop a pass. */
  stop?: AbortSignal;
}

/** The pass never makes its chat busy, and sees none of the user's variables and nothing of a turn's launch. */
export async function cheapPass(services: TurnServices, pass: CheapPass): Promise<PassResult> {
  const { kind, on, prompt, timeoutMs, stop, effort = "low" } = pass;
  const place = placeOf(services, on);
  if (!place) return { ...CHAT_GONE, texts: [] };
  const { chatId, cwd } = place;
  const choiceId = pass.choiceId ?? services.models.cheapChoiceFor(place.choiceId);
  const env =
    cliOf(choiceId) === cliOf(place.choiceId) ? place.env : services.profiles.envFor(cliOf(choiceId));
  return services.passes.run(
    { chatId, kind, stop },
    { choiceId, effort, lean: true, cwd, env, timeoutMs },
    prompt,
  );
}

function placeOf(services: TurnServices, on: CheapPass["on"]) {
  if ("choiceId" in on)
    return { ...on, chatId: "", env: services.profiles.envFor(cliOf(on.choiceId), on.loginId) };
  const chat = services.chats.readChat(on);
  return (
    chat && {
      chatId: chat.id,
      choiceId: chat.coderChoiceId,
      cwd: passFolder(services, on.repoPath, chat),
      env: chatRunEnv(services, on.repoPath, chat),
    }
  );
}
