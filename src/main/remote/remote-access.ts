/**
 * Shares one project with phones. Each start makes a `Sharing`, and whatever still waits for one that has ended answers
 * nothing. Nothing of a sharing is on disk.
 */
import { hostname } from "node:os";
import { join } from "node:path";
import { WebSocket } from "ws";
import { zpAgent } from "../../common/contract/agents.ts";
import type { ApprovalLevel } from "../../common/contract/records/clis.ts";
import type { PhoneModel } from "../../common/contract/records/remote.ts";
import type { RemotePairing, RemoteStatus } from "../../common/contract/remote.ts";
import { computerWord } from "../../common/rules/computer-word.ts";
import { sentenceOf } from "../../common/rules/plain-error.ts";
import { accountFolder } from "../backend/index.ts";
import type { Analytics } from "../base/analytics.ts";
import { within } from "../base/clock.ts";
import { codeOf } from "../base/files/whole-file.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import type { Chats } from "../chats/index.ts";
import { menuModes } from "../clis/index.ts";
import type { Cloud } from "../cloud/index.ts";
import { type LoopbackTransport, openLoopbackTransport } from "./loopback/loopback-transport.ts";
import { createLiveTexts } from "./phone/live-texts.ts";
import { createPhoneRequests, type PhoneRequests } from "./phone/phone-requests.ts";
import { RemoteRefusal } from "./refusal.ts";
import { createRelayTransport, type RelayTransport } from "./relay/relay-transport.ts";
import { RemoteLink, type RemoteLinkParts } from "./relay/remote-link.ts";
import { openRemovedPhones } from "./relay/removed-phones.ts";
import { requestTicket, SignedOut } from "./relay/ticket.ts";
import { type SharedProject, sharedProject } from "./shared-project.ts";
import { offStatus } from "./status.ts";

const SHARING_MS = 2 * 3_600_000;
const LOOK_MS = 10_000;
const OPEN_WAIT_MS = 8000;
const HANDSHAKE_MS = 15_000;
/** The relay's frames are small. */
const LONGEST_FRAME = 1_048_576;
const NOT_ON = "Remote access is not enabled.";
const NO_RELAY = "Tamsel could not reach the relay. Check your connection and that you are signed in.";

export interface RemoteNeeds {
  chats: Pick<Chats, "onChatEvent">;
  cloud: Pick<Cloud, "auth" | "cloudFetch" | "config">;
  call: PageRegistry["callForPhone"];
  /** The level of approval that a chat made in the window would have. */
  newChatLevel(): ApprovalLevel;
  /** Opens the socket to the relay. */
  connect?: RemoteLinkParts["connect"];
}

interface Sharing {
  project: SharedProject;
  ended: AbortController;
  requests?: PhoneRequests;
  relay?: RelayTransport;
  loopback?: LoopbackTransport;
}

export class RemoteAccess {
  readonly #host: Host;
  readonly #needs: RemoteNeeds;
  #state: RemoteStatus["state"] = "off";
  #error = "";
  #sharing: Sharing | null = null;
  #summaries = 0;
  #pageQr: { page: string; qr: string } | null = null;

  constructor(host: Host, needs: RemoteNeeds) {
    this.#host = host;
    this.#needs = needs;
  }

  /** Empty while nothing is shared. */
  get sharedFolder(): string {
    return this.#sharing?.project.path ?? "";
  }

  /** Called when a worktree row is gone. An agent that a phone started there would be seen nowhere. */
  forgetWorktree(worktreeId: string): void {
    const project = this.#sharing?.project;
    if (project) project.worktrees = project.worktrees.filter(({ id }) => id !== worktreeId);
  }

  status(): RemoteStatus {
    const { project, relay, loopback } = this.#sharing ?? {};
    const transport = (relay ?? loopback)?.status();
    return {
      ...offStatus(this.#needs.cloud, this.#host.account),
      projectName: project?.name ?? "",
      ...transport,
      state: this.#state,
      error: this.#error || transport?.error || "",
    };
  }

  /** The status, with the code or link by which a new phone comes in. */
  async pairing(): Promise<RemotePairing> {
    const { relay, loopback } = this.#state === "on" && this.#sharing ? this.#sharing : {};
    const shown = relay ? await this.#pageCode() : loopback?.pairing();
    return { ...this.status(), ...shown };
  }

  /** Fails only for a folder that can't be shared. Any later failure is the status's error. */
  async start(sent: unknown): Promise<RemotePairing> {
    if (this.#state === "starting") return this.status();
    if (this.#state === "on") return this.pairing();
    const sharing: Sharing = { project: sharedProject(sent), ended: new AbortController() };
    this.#sharing = sharing;
    this.#state = "starting";
    this.#error = "";
    try {
      await this.#open(sharing);
      if (this.#sharing !== sharing) return this.status();
      this.#state = "on";
      this.#track("remote_access_enabled", { entry_point: "dashboard" });
    } catch (error) {
      if (this.#sharing !== sharing) return this.status();
      this.#track("remote_access_failed", { stage: "start", error_code: codeOf(error) || "unknown" });
      await this.#fail(error);
    }
    return this.pairing();
  }

  async stop(): Promise<RemoteStatus> {
    const sharing = this.#sharing;
    const wasOn = this.#state === "on";
    this.#sharing = null;
    this.#state = "off";
    this.#error = "";
    if (!sharing) return this.status();

    if (wasOn) {
      const interaction_count = sharing.requests?.commandCount() ?? 0;
      this.#track("remote_session_summary", { interaction_count, checkpoint_index: this.#summaries++ });
      this.#track("remote_access_changed", { operation: "stop" });
    }
    sharing.ended.abort();
    await (sharing.relay ?? sharing.loopback)?.close();
    return this.status();
  }

  renew(): Promise<RemotePairing> {
    if (this.#state !== "on") throw new RemoteRefusal(NOT_ON);
    this.#sharing?.loopback?.renew();
    return this.pairing();
  }

  approve(browserId: string, allow: boolean, name: string): RemoteStatus {
    this.#relay().approve(browserId, allow, name);
    return this.status();
  }

  revoke(browserId: string): RemoteStatus {
    this.#relay().revoke(browserId);
    return this.status();
  }

  #relay(): RelayTransport {
    const relay = this.#state === "on" && this.#sharing?.relay;
    if (!relay) throw new RemoteRefusal(NOT_ON);
    return relay;
  }

  async #open(sharing: Sharing): Promise<void> {
    const { os, clock } = this.#host;
    const { chats, call, cloud, newChatLevel } = this.#needs;
    const ended = sharing.ended.signal;
    const models = await this.#models();
    if (ended.aborted) return;

    const live = createLiveTexts();
    const shared = { live, clock, track: this.#track, computer: computerWord(os), ended, device: hostname() };
    const modes = menuModes().map(({ id, label }) => ({ id, label }));
    const requests = createPhoneRequests({
      ...shared,
      project: sharing.project,
      models,
      modes,
      call,
      newChatLevel,
    });
    sharing.requests = requests;
    const stopHearing = chats.onChatEvent((event) => {
      if (live.publish(event)) sharing.relay?.chatHasNews(event.chatId);
    });
    const end = clock.now() + SHARING_MS;
    // One long timer would stand still while the computer sleeps.
    const cancelEnd = clock.every(LOOK_MS, () => clock.now() >= end && void this.stop());
    ended.addEventListener("abort", () => {
      stopHearing();
      cancelEnd();
    });

    if (cloud.config.isLocal) {
      const pagesFolder = join(this.#host.desktop.app.resourcesPath, "pages");
      const loopback = await openLoopbackTransport({ ...shared, requests, pagesFolder });
      if (ended.aborted) await loopback.close();
      else sharing.loopback = loopback;
    } else await this.#openRelay(sharing, { ...shared, requests });
  }

  async #openRelay(
    sharing: Sharing,
    shared: Omit<Parameters<typeof createRelayTransport>[0], "openLink" | "removed" | "projectName">,
  ): Promise<void> {
    const { account, clock, dataDir, errors } = this.#host;
    const { cloud, connect = dial } = this.#needs;
    if (!cloud.config.api.baseUrl) throw new RemoteRefusal("Remote access is not configured in this build.");

    const ticket = () => requestTicket(cloud, account);
    const file = join(accountFolder(dataDir, account.currentUser()), "removed-phones.json");
    const relay = createRelayTransport({
      ...shared,
      openLink: (busy) => new RemoteLink({ ticket, connect, busy, clock }),
      removed: openRemovedPhones(file, errors.reportError),
      projectName: sharing.project.name,
    });
    sharing.relay = relay;

    const { promise: opened, resolve, reject } = Promise.withResolvers<void>();
    relay.link.opened.listen(resolve);
    relay.link.refused.listen((error) => {
      const reason = error instanceof SignedOut ? error : new RemoteRefusal(NO_RELAY);
      if (this.#state === "starting") reject(reason);
      else if (this.#sharing === sharing) void this.#fail(reason);
    });
    relay.link.start();
    await within(clock, OPEN_WAIT_MS, opened, undefined);
  }

  /** The models that a phone can choose from. Read once, when sharing begins. */
  async #models(): Promise<PhoneModel[]> {
    const listed = await this.#needs.call(zpAgent.members.listModels);
    if (!listed.ok) throw new RemoteRefusal(listed.error);
    return listed.choices.map(({ id, label, cli, model, available, effortLevels, defaultEffort }) => ({
      id,
      label,
      cli,
      model,
      available,
      effortLevels,
      defaultEffort,
    }));
  }

  async #fail(error: unknown): Promise<void> {
    await this.stop();
    if (this.#sharing) return;
    if (!(error instanceof RemoteRefusal)) this.#host.errors.reportError("remote-access", error);
    this.#state = "error";
    this.#error = sentenceOf(error, "Remote access could not start. Try again.");
  }

  /** The page's QR code. Its address is no secret: a browser that opens it still needs the user's yes. */
  async #pageCode(): Promise<{ pageQr?: string }> {
    const { page } = this.status();
    if (!page.startsWith("https://")) return {};
    if (this.#pageQr?.page !== page) {
      const { default: maker } = await import("qrcode");
      const qr = await maker.toDataURL(page, { errorCorrectionLevel: "M", margin: 2, width: 320 });
      this.#pageQr = { page, qr };
    }
    return { pageQr: this.#pageQr.qr };
  }

  readonly #track: Analytics["track"] = (name, props) =>
    this.#host.analytics.track(name, { ...props, surface: "phone", source: "remote" });
}

/** The real `WebSocket` can't be asked whether the other side still lives, which this one can. */
function dial(url: string): WebSocket {
  return new WebSocket(url, { handshakeTimeout: HANDSHAKE_MS, maxPayload: LONGEST_FRAME });
}
