/**
 * A run of the app's own, which only reads a prompt and answers: a name, a suggestion, a note, a review. `own-runs.ts`
 * lists them all, and who reads each.
 */
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { CHAT_GONE } from "../../chats/index.ts";
import type { Variables } from "../../clis/launch/index.ts";
import { type Redactor, redactor } from "../../clis/variables/index.ts";
import { type AgentEvent, type AgentOptions, turnFailure } from "../../engine/index.ts";
import { chatRunEnv, passFolder } from "../launch/run-env.ts";
import { chatRedactor, createEventMasker } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import type { PassResult } from "./chat-passes.ts";
import {
  type ChatRunName,
  chatRun,
  type Listener,
  listenerFor,
  makerOf,
  type OtherRunName,
} from "./own-runs.ts";
import { chosenNext, toldLast } from "./told-last.ts";

interface RunSettings {
  /** "low" unless it is named. */
  effort?: string;
  timeoutMs: number;
  /** The model in the place of the cheap one. */
  choiceId?: string;
}

/** A pass about a chat. It runs in the chat's folder, on the login that `own-runs.ts` says. */
interface ChatPass extends RunSettings {
  kind: ChatRunName;
  on: ChatAddress;
  fast?: boolean;
  ultrafast?: boolean;
  /** If it tells of other chats, a function that is given who will read it. */
  prompt: string | ((reader: Listener) => Promise<string>);
}

/** A run about no chat: where it takes place, and on which login. */
export interface PassRun extends RunSettings {
  /** The active login, unless one is named. */
  on: { choiceId: string; cwd: string; loginId?: string };
  /** Passes with one key come one after the other, and each may find its process started ahead. */
  aheadKey?: string;
}

export type CheapPass = (ChatPass | (PassRun & { kind: OtherRunName; prompt: string })) & {
  /** Besides this, deleting its chat and quitting stop a pass. */
  stop?: AbortSignal;
  /** Hears what the run says while it says it, without the chat's secrets. */
  onEvent?(event: AgentEvent): void;
};

interface Place {
  chatId: string;
  choiceId: string;
  cwd: string;
  env: Variables;
  redact: Redactor;
  reader: Listener;
}

const LOGIN_GONE = "That login is gone.";

/** The pass never makes its chat busy, and sees none of the user's variables and nothing of a turn's launch. */
export async function cheapPass(services: TurnServices, pass: CheapPass): Promise<PassResult> {
  const { kind, prompt, stop, onEvent } = pass;
  const place = isAboutChat(pass) ? placeInChat(services, pass) : placeOf(services, pass);
  if (typeof place === "string") return { ...turnFailure(place), texts: [] };
  const { chatId, redact, reader } = place;
  const mask = createEventMasker({ redact, stopped: stop });
  return services.passes.run(
    { chatId, kind, stop, onEvent: onEvent && ((event) => onEvent(mask(event))) },
    optionsFor(pass, place),
    typeof prompt === "string" ? prompt : await prompt(reader),
  );
}

/** Starts the CLI for a later pass with the same `aheadKey`, which then needs no start of its own. */
export async function startPassAhead(services: TurnServices, pass: PassRun): Promise<void> {
  const place = placeOf(services, pass);
  if (typeof place !== "string") await services.passes.startAhead(optionsFor(pass, place));
}

function isAboutChat(pass: CheapPass): pass is CheapPass & ChatPass {
  return "chatId" in pass.on;
}

function optionsFor(
  pass: Pick<ChatPass, "effort" | "fast" | "ultrafast" | "timeoutMs"> & Pick<PassRun, "aheadKey">,
  { choiceId, cwd, env }: Place,
): AgentOptions {
  const { effort = "low", fast, ultrafast, timeoutMs, aheadKey } = pass;
  return { choiceId, effort, fast, ultrafast, lean: true, cwd, env, timeoutMs, keptFor: aheadKey };
}

/** The place of a run about no chat, or a sentence that says why there is none. */
function placeOf({ profiles, models }: TurnServices, { on, choiceId }: PassRun): Place | string {
  const cli = cliOf(on.choiceId);
  // A CLI would go on with its default login in the place of one that is gone.
  const login = profiles.get(cli, on.loginId);
  if (!login) return LOGIN_GONE;
  return {
    chatId: "",
    choiceId: choiceId ?? models.cheapChoiceFor(on.choiceId),
    cwd: on.cwd,
    env: profiles.envFor(cli, login.id),
    redact: redactor([]),
    reader: listenerFor("", on.choiceId, login),
  };
}

function placeInChat(services: TurnServices, { kind, on, choiceId: named }: ChatPass): Place | string {
  const { chats, profiles, models } = services;
  const { repoPath } = on;
  const chat = chats.readChat(on);
  if (!chat) return CHAT_GONE.error;
  const { reader, otherMakers } = chatRun(kind);
  const own = reader === "told" ? toldLast(services, chat) : chosenNext(services, chat);
  const choiceId = named ?? models.cheapChoiceFor(own.choiceId);
  const cli = cliOf(choiceId);
  const isOwnCli = cli === cliOf(own.choiceId);
  if (makerOf(choiceId) !== makerOf(own.choiceId) && !otherMakers)
    return `A run for "${kind}" goes to the chat's own maker only.`;
  const login = profiles.get(cli, isOwnCli ? own.loginId : "");
  if (!login) return LOGIN_GONE;
  const account = services.accountOf(login);
  // Somebody else has signed in to this login since.
  if (isOwnCli && own.account && account && own.account !== account) return LOGIN_GONE;
  const onLogin = { ...chat, coderChoiceId: choiceId, threadLogin: login.id };
  return {
    chatId: chat.id,
    choiceId,
    cwd: passFolder(services, repoPath, chat),
    env: isOwnCli ? chatRunEnv(services, repoPath, onLogin) : profiles.envFor(cli),
    redact: chatRedactor(services, repoPath, chat),
    reader: listenerFor(repoPath, choiceId, { id: login.id, account }),
  };
}
