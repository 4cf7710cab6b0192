/**
 * The connected accounts that are turned on in a chat, or for a project's next chat. The main process stores
 * those of a chat. Those of a chat that isn't made yet are kept here.
 */
import type { ConnectorConnection } from "../../../../../common/contract/connectors.ts";
import { askConnectors } from "../../../../shared/connector-calls.ts";
import { addressOf } from "../chats/listed-chats.ts";
import { activeSpace } from "../chats/selection.ts";
import { answerWithin } from "../late-answers.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";

const SETTLE_MS = 5000;

export const CONNECTORS = Symbol("connectors");

export interface ConnectorContext {
  /** The project's folder. */
  projectId: string;
  /** Empty for the chat that the next message makes. */
  chatId: string;
}

const held = ownState(() => ({
  connections: [] as ConnectorConnection[],
  byChat: new Map<string, string[]>(),
  /** What a project's new chats start with. */
  starting: new Map<string, string[]>(),
  /** What the user has chosen for a project's next chat instead. */
  next: new Map<string, string[]>(),
  /** The chats, and the projects' next chats, that were looked up since the last change elsewhere. */
  asked: new Set<string>(),
  /** The lookups and saves under way. */
  inFlight: new Set<Promise<unknown>>(),
  /** How many changes the user has made. An answer that was asked for before the last one is out of date. */
  changes: 0,
}));

export const TamselConnectors = { setContext, snapshot, settled, adopt, refresh };

export function connectorAccounts(): readonly ConnectorConnection[] {
  return held.connections;
}

export function startingAccounts({ projectId }: ConnectorContext): readonly string[] {
  return held.starting.get(projectId) ?? [];
}

/** Null while no project is open. */
export function connectorContext(chatId: string | null = state.activeChatId): ConnectorContext | null {
  const projectId = (chatId && addressOf(chatId)?.repoPath) || activeSpace()?.path;
  return projectId ? { projectId, chatId: chatId ?? "" } : null;
}

export function composerConnectorConnectionIds(): string[] {
  return snapshot(connectorContext());
}

/** Saves the choice. Returns why it was not saved, or an empty text. */
export async function chooseAccounts(context: ConnectorContext, connectionIds: string[]): Promise<string> {
  const { projectId, chatId } = context;
  const before = snapshot(context);
  keep(context, connectionIds);
  if (!chatId) return "";
  const own = held.changes;
  const answer = await tracked(askConnectors("selectChat", { projectId, chatId, connectionIds }));
  // If the user has pressed another switch meanwhile, this answer would turn that one back, and the next
  // press would save it so.
  if (own === held.changes) keep(context, answer.ok ? answer.selectedConnectionIds : before);
  return answer.ok ? "" : answer.error || "Could not change the chat's accounts.";
}

/** Reads which accounts are on in a chat that is on screen, unless that is known. */
function setContext(context: ConnectorContext | null): void {
  if (context && !held.asked.has(keyOf(context))) void look(context);
}

function snapshot(context: ConnectorContext | null): string[] {
  if (!context) return [];
  const { projectId, chatId } = context;
  const ids = chatId ? held.byChat.get(chatId) : (held.next.get(projectId) ?? held.starting.get(projectId));
  return [...(ids ?? [])];
}

/** Waits for all lookups and saves, so that a message goes with the accounts that were chosen just before. */
async function settled(): Promise<void> {
  setContext(connectorContext());
  await answerWithin(SETTLE_MS, Promise.all(held.inFlight));
}

/** Gives a new chat the accounts that were chosen before it was made. */
async function adopt({ projectId, chatId }: ConnectorContext): Promise<void> {
  const next = { projectId, chatId: "" };
  if (!held.asked.has(keyOf(next))) await look(next);
  const chosen = snapshot(next);
  held.next.delete(projectId);
  held.byChat.set(chatId, []);
  if (chosen.length > 0) await chooseAccounts({ projectId, chatId }, chosen);
}

/**
 * Called when an account was connected, renamed or disconnected, or a chat's accounts were changed elsewhere.
 */
async function refresh(): Promise<void> {
  held.asked.clear();
  const context = connectorContext();
  if (context) await look(context);
}

function keyOf({ projectId, chatId }: ConnectorContext): string {
  return chatId || projectId;
}

async function look(context: ConnectorContext): Promise<void> {
  held.asked.add(keyOf(context));
  const { changes } = held;
  const answer = await tracked(askConnectors("chatState", { ...context }));
  if (!answer.ok) return;
  if (changes !== held.changes) return look(context);
  held.connections = answer.connections;
  held.starting.set(context.projectId, answer.projectConnectionIds);
  if (context.chatId) held.byChat.set(context.chatId, answer.selectedConnectionIds);
  redraw.topic(CONNECTORS);
}

function keep({ projectId, chatId }: ConnectorContext, connectionIds: string[]): void {
  held.changes += 1;
  if (chatId) held.byChat.set(chatId, connectionIds);
  else held.next.set(projectId, connectionIds);
  redraw.topic(CONNECTORS);
}

function tracked<Answer>(call: Promise<Answer>): Promise<Answer> {
  held.inFlight.add(call);
  return call.finally(() => held.inFlight.delete(call));
}
