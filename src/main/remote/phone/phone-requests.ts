/**
 * All that a phone can see and do, whichever way it is connected. Every request ends in the very handler that the
 * dashboard's own would reach, and only ever in the shared project's folder.
 */
import { createHash } from "node:crypto";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { ListedChat, OpenedChat } from "../../../common/contract/records/chat.ts";
import type { ApprovalLevel } from "../../../common/contract/records/clis.ts";
import type {
  PhoneChatRow,
  PhoneModel,
  PhoneRequestState,
  PhoneResult,
  PhoneSettings,
  PhoneState,
} from "../../../common/contract/records/remote.ts";
import { levelObjection } from "../../../common/rules/approvals/agent-approvals.ts";
import { CUT_OFF } from "../../../common/rules/chats/going-on.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { isEffortLevel } from "../../../common/rules/clis/effort-levels.ts";
import { type Fields, fieldsOf, isFields, jsonOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { Clock } from "../../base/clock.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { RemoteRefusal, sharingEnded } from "../refusal.ts";
import { currentPlace, isInPlace, placesOf, type SharedProject, workPlace } from "../shared-project.ts";
import type { LiveTexts } from "./live-texts.ts";
import { chatFacts, publicChat, RELAY_HISTORY_CHARS } from "./public-chat.ts";

const MOST_REQUESTS = 500;
const MOST_CHATS = 150;
const LONGEST_TEXT = 16_000;
const LONGEST_PLACE = 200;
const REQUEST_ID = /^[\w-]{16,80}$/;
const CHAT_ID = /^[\w-]{1,120}$/;

const { members } = zpAgent;

export interface PhoneRequestParts {
  project: SharedProject;
  models: PhoneModel[];
  modes: { id: string; label: string }[];
  live: LiveTexts;
  device: string;
  /** "Mac", "PC" or "computer", as sentences call it. */
  computer: string;
  clock: Clock;
  track: Analytics["track"];
  call: PageRegistry["callForPhone"];
  newChatLevel(): ApprovalLevel;
  /** Aborted when sharing ends: whatever still waits then answers nothing. */
  ended: AbortSignal;
}

/** A command that was checked and may run. */
interface Admitted {
  operation: "send" | "stop" | "edit" | "create";
  /** The chat that is answering until the command has finished. */
  answering?: string;
  run(): Promise<unknown>;
}

interface KnownRequest {
  owner: string;
  signature: string;
  outcome: PhoneRequestState;
}

export type PhoneRequests = ReturnType<typeof createPhoneRequests>;

export function createPhoneRequests(parts: PhoneRequestParts) {
  const { project, models, modes, live, call, ended } = parts;
  const { path: repoPath } = project;
  const requests = new Map<string, KnownRequest>();
  /** The chats that a phone's message is being answered in. */
  const answering = new Set<string>();

  async function chatsOfProject(): Promise<ListedChat[]> {
    const listed = await call(members.chatList, { repoPath }).catch(() => null);
    if (ended.aborted) throw sharingEnded();
    return listed?.ok ? listed.chats : [];
  }

  /** The caller makes sure that the chat is one of the project's. */
  async function openChat(chatId: string): Promise<OpenedChat | null> {
    const opened = await call(members.chatOpen, { repoPath, chatId }).catch(() => null);
    if (ended.aborted) throw sharingEnded();
    return opened?.ok ? opened.chat : null;
  }

  const rowOf = (chat: ListedChat): PhoneChatRow => ({
    ...chatFacts(chat),
    spaceId: project.id,
    spaceName: project.name,
    running: isRunning(chat),
  });
  const isRunning = ({ id, activeStartedAt }: ListedChat) => activeStartedAt > 0 || answering.has(id);

  async function stateFor(chatId: string, limit: number, askedPlace: unknown): Promise<PhoneState> {
    const place = currentPlace(textOf(askedPlace).slice(0, LONGEST_PLACE));
    const listed = await chatsOfProject();
    const row = listed.find(({ id }) => id === chatId);
    const opened = row ? await openChat(chatId) : null;
    const chat = opened && publicChat(opened, limit);
    // Without this, the last words of an answer that was cut off would pass for the whole answer.
    if (row && endsCutOff(row)) chat?.messages.push({ role: "assistant", kind: "error", text: CUT_OFF });
    const places = placesOf(project);
    return {
      project: project.name,
      device: parts.device,
      places,
      activePlace: place,
      workspaces: places,
      activeWorkspace: place,
      chats: listed
        .map(rowOf)
        .filter((chat) => isInPlace(chat, place))
        .slice(0, MOST_CHATS),
      chat,
      live: opened && live.live(chatId),
      models,
      modes,
    };
  }

  /** Resolves once the command runs. `done` hears how it ended, but not for one that was sent a second time. */
  async function command(
    owner: string,
    sent: unknown,
    done: (result: PhoneResult) => void = () => {},
  ): Promise<{ duplicate: boolean }> {
    const request = fieldsOf(sent);
    const requestId = textOf(request.requestId);
    if (!REQUEST_ID.test(requestId)) throw new RemoteRefusal("Invalid request ID.");
    const signature = signatureOf(request);
    const isKnown = () => isDuplicate(requestId, owner, signature);
    if (isKnown()) return { duplicate: true };
    if (requests.size >= MOST_REQUESTS)
      throw new RemoteRefusal(
        `Remote session reached its request limit. Reconnect from your ${parts.computer}.`,
        429,
      );

    const admitted = await admit(request, requestId).catch((error: Error) => error);
    // After a drop, two copies of a command may be on their way at once.
    if (isKnown()) return { duplicate: true };
    if (admitted instanceof Error) throw admitted;
    const known: KnownRequest = { owner, signature, outcome: { state: "pending", result: null } };
    requests.set(requestId, known);
    void finish(admitted).then((result) => {
      known.outcome = { state: "done", result };
      done(result);
    });
    return { duplicate: false };
  }

  function isDuplicate(requestId: string, owner: string, signature: string): boolean {
    const known = requests.get(requestId);
    if (!known) return false;
    if (known.owner === owner && known.signature === signature) return true;
    throw new RemoteRefusal("Request ID was already used.", 409);
  }

  async function admit(request: Fields, requestId: string): Promise<Admitted> {
    const { action } = request;
    if (action === "create") return create(request);
    if (action !== "send" && action !== "stop" && action !== "settings")
      throw new RemoteRefusal("Unknown command.");

    const chatId = textOf(request.chatId);
    if (!CHAT_ID.test(chatId)) throw new RemoteRefusal("Invalid chat.");
    const chat = (await chatsOfProject()).find(({ id }) => id === chatId);
    const isSaved = chat !== undefined && action === "send" && (await hasMessage(chatId, requestId));
    if (!chat) throw new RemoteRefusal("Chat is not in the shared project.", 403);

    const address = { repoPath, chatId };
    if (action === "stop") return { operation: "stop", run: () => call(members.chatStop, address) };
    if (action === "settings") {
      const settings = validSettings(request.settings);
      return { operation: "edit", run: () => call(members.chatSetModels, { ...address, ...settings }) };
    }
    const { text } = request;
    if (typeof text !== "string" || !text.trim() || text.length > LONGEST_TEXT)
      throw new RemoteRefusal("Write a message of up to 16,000 characters.");
    if (isSaved) return { operation: "send", run: async () => ({ ok: true }) };
    if (isRunning(chat)) throw new RemoteRefusal("This agent is still answering.", 409);
    const message = {
      ...address,
      id: requestId,
      text: text.trim(),
      settings: request.settings === undefined ? {} : validSettings(request.settings),
    };
    return { operation: "send", answering: chatId, run: () => call(members.chatSend, message) };
  }

  /** A phone may not have heard of a message that arrived before sharing was last turned off. */
  async function hasMessage(chatId: string, requestId: string): Promise<boolean> {
    const messages = (await openChat(chatId))?.messages ?? [];
    return messages.some((message) => message.role === "user" && message.sendId === requestId);
  }

  function create(request: Fields): Admitted {
    const settings = validSettings(request.settings);
    if (!settings.coderChoiceId) throw new RemoteRefusal("Choose a model first.");
    const approvalLevel = parts.newChatLevel();
    const objection =
      settings.mode !== "planner" && levelObjection(cliOf(settings.coderChoiceId), approvalLevel);
    if (objection) throw new RemoteRefusal(objection);
    const place = currentPlace(placeIn(request));
    const chat = { ...workPlace(project, place), agentName: "Remote agent", ...settings, approvalLevel };
    return { operation: "create", run: () => call(members.chatCreate, chat) };
  }

  async function finish({ operation, answering: chatId, run }: Admitted): Promise<PhoneResult> {
    const startedAt = parts.clock.now();
    if (chatId) answering.add(chatId);
    const failed: PhoneResult = { ok: false, error: commandFailed(parts.computer) };
    const result = await run().then(resultOf, () => failed);
    if (chatId) answering.delete(chatId);
    if (result.ok !== false && !result.refused)
      parts.track("remote_action_completed", { operation, duration_ms: parts.clock.now() - startedAt });
    return result;
  }

  function validSettings(sent: unknown): Partial<PhoneSettings> {
    if (!isFields(sent)) throw new RemoteRefusal("Invalid agent settings.");
    const isAvailable = (id: unknown) => models.some((model) => model.id === id && model.available);
    const { coderChoiceId, reviewerChoiceId, effort, mode } = sent;
    const settings: Partial<PhoneSettings> = {};
    if (coderChoiceId !== undefined) {
      if (!isAvailable(coderChoiceId)) throw new RemoteRefusal("Choose an installed agent model.");
      settings.coderChoiceId = String(coderChoiceId);
    }
    if (reviewerChoiceId !== undefined) {
      if (reviewerChoiceId !== "" && !isAvailable(reviewerChoiceId))
        throw new RemoteRefusal("Choose an installed reviewer.");
      settings.reviewerChoiceId = String(reviewerChoiceId);
    }
    if (effort !== undefined) {
      if (effort !== "" && !isEffortLevel(effort)) throw new RemoteRefusal("Invalid effort.");
      settings.effort = effort;
    }
    if (mode !== undefined) {
      if (!modes.some(({ id }) => id === mode)) throw new RemoteRefusal("Invalid mode.");
      settings.mode = String(mode);
    }
    return settings;
  }

  return {
    stateFor,
    command,
    /** How a command stands, for whoever sent it. */
    outcomeOf(owner: string, requestId: string): PhoneRequestState | null {
      const known = requests.get(requestId);
      return known?.owner === owner ? known.outcome : null;
    },
    commandCount: () => requests.size,
  };
}

const endsCutOff = ({ lastKind, lastLine }: ListedChat) => lastKind === "error" && lastLine === CUT_OFF;

export const commandFailed = (computer: string) =>
  `The agent command failed. Check Tamsel on your ${computer}.`;

/** The place under any of the names that phones know it by. */
export function placeIn({ place, workspaceId, workspace }: Fields): string {
  return (textOf(place) || textOf(workspaceId) || textOf(workspace)).slice(0, LONGEST_PLACE);
}

function signatureOf({ action, chatId, text, settings }: Fields): string {
  return createHash("sha256")
    .update(jsonOf([action, chatId, text, settings]))
    .digest("hex");
}

function resultOf(answer: unknown): PhoneResult {
  const { ok, error, refused, stopped, chat } = fieldsOf(answer);
  return {
    ...(typeof ok === "boolean" && { ok }),
    ...(error ? { error: textOf(error) } : {}),
    ...(refused === true && { refused }),
    ...(stopped === true && { stopped }),
    ...(isFields(chat) && { chat: publicChat(chat as never, RELAY_HISTORY_CHARS) }),
  };
}
