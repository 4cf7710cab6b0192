/**
 * Phones through the relay service. The relay keeps which browsers are approved and says so with everything that it
 * forwards; the user's own decisions count here at once, also while the relay can't be reached.
 */

import type { PhoneResult } from "../../../common/contract/records/remote.ts";
import type { RemoteStatus } from "../../../common/contract/remote.ts";
import { type Fields, fieldsOf, isFields, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { sentenceOf } from "../../../common/rules/plain-error.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { Follower, LiveTexts } from "../phone/live-texts.ts";
import { commandFailed, type PhoneRequests, placeIn } from "../phone/phone-requests.ts";
import { RELAY_HISTORY_CHARS } from "../phone/public-chat.ts";
import { RemoteRefusal } from "../refusal.ts";
import { createAssembler, piecesOf } from "./chunks.ts";
import type { RemoteLink } from "./remote-link.ts";
import type { RemovedPhones } from "./removed-phones.ts";

const FLUSH_MS = 200;
const LONGEST_NAME = 80;
const CHAT_ID = /^[\w-]{1,120}$/;
const NOT_ALLOWED = "This browser is not allowed to use the agents.";
const UNSENT =
  "The relay can't be reached. Your choice is sent as soon as it can, and that phone gets nothing until then.";

export interface RelayTransportParts {
  /** `busy` is true while live words wait to be sent. */
  openLink(busy: () => boolean): RemoteLink;
  requests: PhoneRequests;
  live: LiveTexts;
  removed: RemovedPhones;
  projectName: string;
  device: string;
  /** "Mac", "PC" or "computer", as sentences call it. */
  computer: string;
  clock: Clock;
  track: Analytics["track"];
}

/** One connection of an approved browser. */
interface Phone {
  browserId: string;
  name: string;
  place: string;
  /** The chat it asked for last, and how far it has followed it. */
  chatId: string;
  follower: Follower | null;
  /** The commands whose results it was sent. */
  heard: Set<unknown>;
}

interface Result {
  type: "result";
  requestId: unknown;
  result: PhoneResult;
}

interface Waiting {
  /** The connection that asked. */
  from: string;
  name: string;
}

export interface RelayTransport {
  status(): Partial<RemoteStatus>;
  readonly link: RemoteLink;
  /** Called when a running turn has written something. */
  chatHasNews(chatId: string): void;
  approve(browserId: string, allow: boolean, name: string): void;
  revoke(browserId: string): void;
  close(): void;
}

export function createRelayTransport(parts: RelayTransportParts): RelayTransport {
  const { requests, live, removed, clock, track } = parts;
  const phones = new Map<string, Phone>();
  const waiting = new Map<string, Waiting>();
  /** The user's decisions that were made while the relay could not be reached. */
  const decisions = new Map<string, Waiting & { allow: boolean }>();
  /** Results for browsers that had no connection when they came. */
  const missed = new Map<string, Result[]>();
  const partial = createAssembler();
  let approved: RemoteStatus["approved"] = [];
  let linkError = "";

  const chatsWithNews = new Set<string>();
  let flushTimer: CancelTimer | null = null;
  const link = parts.openLink(() => flushTimer !== null);

  link.opened.listen(() => {
    linkError = "";
    // Removed phones are told first, or one could still come in.
    for (const browserId of removed.list()) link.send({ action: "revoke", browserId });
    for (const [browserId, decision] of decisions) decide(browserId, decision);
    decisions.clear();
    link.send({ action: "share", project: { name: parts.projectName } });
    link.send({ action: "approvals" });
  });
  link.closed.listen(() => {
    phones.clear();
    partial.clear();
  });
  link.failed.listen(({ message }) => {
    linkError = message;
  });
  link.frame.listen((frame) => {
    if (frame.action === "relay") receive(frame);
    if (frame.action === "approvals") takeApprovals(recordsOf(frame.approvals));
    if (frame.action === "gone") phones.delete(textOf(frame.to));
    if (frame.action === "approved" || frame.action === "revoked") link.send({ action: "approvals" });
  });

  function takeApprovals(list: Fields[]): void {
    const known = list.filter(({ browserId }) => typeof browserId === "string");
    // Removed phones that are not in the relay's list any more can be forgotten here too.
    removed.confirm(known.map(({ browserId }) => String(browserId)));
    approved = known
      .filter(({ browserId }) => !removed.has(String(browserId)))
      .map(({ browserId, name, approvedAt }) => ({
        browserId: String(browserId),
        name: nameOf(name),
        ...((typeof approvedAt === "number" || typeof approvedAt === "string") && { approvedAt }),
      }));
  }

  function receive({ from, peer: sender, body: sent }: Fields): void {
    const peer = fieldsOf(sender);
    const { browserId } = peer;
    if (typeof from !== "string" || !isFields(sent) || peer.kind !== "phone" || typeof browserId !== "string")
      return;
    const isAllowed = peer.approved === true && !removed.has(browserId);
    if (sent.type === "chunk" && !isAllowed) return;
    const body = sent.type === "chunk" ? partial.add(from, sent) : sent;
    if (!body) return;
    const { requestId } = body;

    if (body.type === "bye") phones.delete(from);
    else if (body.type === "hello" && !isAllowed) {
      if (!waiting.has(browserId)) track("remote_pairing_requested", { browser_category: "other" });
      waiting.set(browserId, { from, name: nameOf(peer.name) });
      reply(from, { type: "pending", requestId });
    } else if (!isAllowed)
      reply(from, { type: body.type === "state" ? "error" : "refused", requestId, error: NOT_ALLOWED });
    else {
      const known = phones.get(from);
      const phone =
        known?.browserId === browserId && body.type !== "hello"
          ? known
          : addPhone(from, browserId, nameOf(peer.name));
      if (body.type === "hello") reply(from, { ...welcome(), requestId });
      if (body.type === "state") void answerState(from, phone, body);
      if (body.type === "command") void runCommand(from, phone, body);
    }
  }

  const welcome = () => ({ type: "approved", device: parts.device, project: parts.projectName });

  /** A browser has one connection: its newest. */
  function addPhone(from: string, browserId: string, name: string): Phone {
    if (!phones.has(from)) track("remote_session_connected", { browser_category: "other" });
    dropBrowser(browserId);
    const phone: Phone = { browserId, name, place: "", chatId: "", follower: null, heard: new Set() };
    phones.set(from, phone);
    waiting.delete(browserId);
    const results = missed.get(browserId) ?? [];
    missed.delete(browserId);
    for (const result of results) tellResult(browserId, result);
    return phone;
  }

  function tellResult(browserId: string, result: Result): void {
    const [to, phone] = [...phones].find(([, known]) => known.browserId === browserId) ?? [];
    if (to && reply(to, result)) phone?.heard.add(result.requestId);
    else missed.set(browserId, [...(missed.get(browserId) ?? []), result]);
  }

  function dropBrowser(browserId: string): void {
    for (const [id, phone] of phones) if (phone.browserId === browserId) phones.delete(id);
  }

  async function answerState(from: string, phone: Phone, body: Fields): Promise<void> {
    const { requestId } = body;
    const chatId = CHAT_ID.test(textOf(body.chatId)) ? textOf(body.chatId) : "";
    phone.chatId = chatId;
    phone.follower = null;
    phone.place = placeIn(body) || phone.place;
    try {
      const state = await requests.stateFor(chatId, RELAY_HISTORY_CHARS, phone.place);
      if (phones.get(from) !== phone) return;
      // Only a chat that the phone may read is followed.
      if (state.chat && phone.chatId === chatId) phone.follower = live.follow(chatId);
      reply(from, { type: "state", requestId, ...state });
    } catch (error) {
      reply(from, { type: "error", requestId, error: sentenceOf(error, "Could not read this project.") });
    }
  }

  async function runCommand(from: string, { browserId, heard }: Phone, body: Fields): Promise<void> {
    const { requestId } = body;
    const tell = (result: PhoneResult) => tellResult(browserId, { type: "result", requestId, result });
    try {
      const { duplicate } = await requests.command(browserId, body, tell);
      reply(from, { type: "ack", requestId });
      const outcome = requests.outcomeOf(browserId, textOf(requestId));
      // The first result may have been lost with its connection.
      if (duplicate && outcome?.result && !heard.has(requestId)) tell(outcome.result);
    } catch (error) {
      reply(from, { type: "refused", requestId, error: sentenceOf(error, commandFailed(parts.computer)) });
    }
  }

  /** False when a part of the body could not be sent. */
  function reply(to: string, body: object): boolean {
    const id = "requestId" in body && body.requestId ? { id: body.requestId } : {};
    return piecesOf(body).every((piece) => link.send({ action: "relay", to, ...id, body: piece }));
  }

  function decide(browserId: string, { from, name, allow }: Waiting & { allow: boolean }): void {
    link.send({ action: "approve", browserId, allow, name });
    if (allow) addPhone(from, browserId, name);
    reply(from, allow ? welcome() : { type: "denied" });
  }

  function flush(): void {
    flushTimer = null;
    for (const [from, { follower }] of phones) {
      const delta = follower && chatsWithNews.has(follower.chatId) ? live.deltaFor(follower) : null;
      if (delta) reply(from, { type: "delta", ...delta });
    }
    for (const chatId of chatsWithNews) live.endSeen(chatId);
    chatsWithNews.clear();
  }

  return {
    link,
    status: () => ({
      connected: link.open,
      clients: phones.size,
      pending: [...waiting].map(([browserId, { name }]) => ({ browserId, name })),
      approved,
      linkError,
      error: !link.open && (decisions.size > 0 || removed.list().length > 0) ? UNSENT : "",
    }),
    approve(browserId, allow, name) {
      const asked = waiting.get(browserId);
      if (!asked) throw new RemoteRefusal("That request is no longer waiting.", 404);
      waiting.delete(browserId);
      track("remote_pairing_decided", { decision: allow ? "allow" : "reject" });
      if (allow) removed.forget(browserId);
      const decision = { ...asked, name: nameOf(name || asked.name), allow };
      if (link.open) decide(browserId, decision);
      else decisions.set(browserId, decision);
    },

    revoke(browserId) {
      if (!CHAT_ID.test(browserId)) throw new RemoteRefusal("Invalid browser.");
      track("remote_access_changed", { operation: "revoke" });
      removed.add(browserId);
      decisions.delete(browserId);
      waiting.delete(browserId);
      dropBrowser(browserId);
      approved = approved.filter((listed) => listed.browserId !== browserId);
      link.send({ action: "revoke", browserId });
    },

    chatHasNews(chatId) {
      if (phones.size === 0) return;
      chatsWithNews.add(chatId);
      flushTimer ??= clock.after(FLUSH_MS, flush);
    },

    close() {
      flushTimer?.();
      link.send({ action: "share", project: null });
      link.stop();
    },
  };
}

function nameOf(name: unknown): string {
  return (textOf(name) || "Browser").slice(0, LONGEST_NAME);
}
