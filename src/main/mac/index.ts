/**
 * Other apps on the user's Mac: agents read and use them with `tamsel-mac`, and Wren by itself. Only macOS has the
 * backend that does it. On any other system no agent hears of the command, and Wren is told why not.
 */
import { writeFile } from "node:fs/promises";
import type { Refusal } from "../../common/contract/answers.ts";
import type { ControlEvent, ScreenEvent } from "../../common/contract/records/voice.ts";
import { zpVoice } from "../../common/contract/voice.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { NOT_TURNED_ON } from "../../common/rules/voice/not-turned-on.ts";
import type { Page, Sender } from "../../platform/desktop.ts";
import type { Attachments } from "../attachments/index.ts";
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { refusalOf } from "../base/page-registry.ts";
import type { Notifications } from "../notifications/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { Voice } from "../voice/index.ts";
import { CALL_LIMIT_MS, MAX_REQUEST_CHARS } from "./command/limits.ts";
import { BAR, createWrenControl } from "./control/control.ts";
import { createWrenScreen } from "./screen/screen.ts";
import { createWrenMacWorker, LOOKING } from "./worker/worker.ts";

const APP_NAME = "Tamsel";
const PROMPT_MS = 3000;
const SELECTION_MS = 800;
const NOT_A_MAC = "Seeing the screen and using other apps works only on a Mac.";

export interface MacNeeds {
  backend: Pick<Backend, "backendRequest">;
  notifications: Pick<Notifications, "showCard">;
  attachments: Pick<Attachments, "newDrop">;
  openPrivacySettings(pane: "accessibility" | "screenRecording"): Promise<boolean>;
  /** Whether Wren may see the screen and use the Mac. */
  consent: Voice["screenConsent"];
}

export interface Mac extends Domain {
  /** None on a system that isn't macOS. */
  readonly commands: readonly AgentCommand[];
  readonly participant: TurnParticipant;
}

export function createMac(host: Host, needs: MacNeeds): Mac {
  const { os, clock, desktop, pages } = host;
  const { backendRequest } = needs.backend;
  const { members } = zpVoice;
  const screenCaller = lastCaller<ScreenEvent>((page, event) =>
    pages.pushTo(page, members.screen.onEvent, event),
  );
  const controlCaller = lastCaller<ControlEvent>((page, event) =>
    pages.pushTo(page, members.control.onEvent, event),
  );
  let escIsHeard = true;

  async function ask(method: string, path: string, body: object | null, timeoutMs: number): Promise<unknown> {
    const { status, data } = await backendRequest(method, path, body, timeoutMs);
    return status === 200 ? data : undefined;
  }

  const forWren = {
    refusal() {
      if (os !== "darwin") return NOT_A_MAC;
      return host.features().wren ? "" : NOT_TURNED_ON;
    },
    isAllowed: needs.consent.isGiven,
    appName: APP_NAME,
  };
  const screen = createWrenScreen({
    ...forWren,
    os,
    clock,
    screen: desktop.screen,
    pictures: desktop.pictures,
    access: () => desktop.permissions.mediaAccess("screen"),
    setAllowed: needs.consent.give,
    openAccessSettings: () => needs.openPrivacySettings("screenRecording"),
    readSelection: () => ask("GET", "/api/context/wren-selection", null, SELECTION_MS),
    showCard: needs.notifications.showCard,
    notify: screenCaller.notify,
  });
  const control = createWrenControl({
    ...forWren,
    clock,
    screen: desktop.screen,
    shortcuts: desktop.shortcuts,
    request: (body, timeoutMs) => ask("POST", "/api/wren/control", body, timeoutMs),
    promptAccess: () => ask("POST", "/api/permissions/prompt-accessibility", null, PROMPT_MS),
    openAccessSettings: () => needs.openPrivacySettings("accessibility"),
    showCard: (card) =>
      needs.notifications.showCard({ ...card, body: escIsHeard ? BAR.body : "Click here to stop." }),
    notify: controlCaller.notify,
    onEnd: (reason) => worker.controlEnded(reason),
  });
  const worker = createWrenMacWorker({
    clock,
    control,
    capture: screen.capture,
    newDrop: needs.attachments.newDrop,
    writeFile: (file, bytes) => writeFile(file, bytes, { flag: "wx", mode: 0o600 }),
  });

  const command: AgentCommand = {
    name: "tamsel-mac",
    reads: ({ command }) => LOOKING.includes(textOf(command)) || LOOKING.join(", "),
    told: "`tamsel-mac` reads the screen as text and uses other Mac apps when a task needs them.",
    wrapperComment: [
      "Written by Tamsel. Reads and uses the Mac from an agent chat:",
      "tamsel-mac read, find, see, list, press <n>, click <x> <y>, type <text>, done.",
    ],
    socket: {
      name: "wren-mac.sock",
      label: "tamsel-mac",
      prefix: "TAMSEL_MAC",
      maxRequestChars: MAX_REQUEST_CHARS,
      maxAnswerMs: CALL_LIMIT_MS,
      refuse: (text) => ({ ok: false, text }),
      answer: (request, { chatId }) => worker.handle({ ...request, chat: chatId }),
    },
  };

  return {
    commands: os === "darwin" ? [command] : [],

    participant: {
      name: "mac",
      begin(turn) {
        const { chatId } = turn.address;
        // Only the user's own words take a stop back, also those of a schedule.
        if (turn.trigger !== "background_continuation") worker.handBack(chatId);
        return {
          onEvent: ({ kind }) => void (kind === "joined" && worker.handBack(chatId)),
        };
      },
      stop({ chatId }) {
        if (worker.isActing(chatId)) control.end("stop");
        return undefined;
      },
      chatDeleted: ({ chatId }) => worker.forget(chatId),
    },

    operations(registry) {
      const { macWorker } = members;
      const chatOf = (payload: unknown) => textOf(fieldsOf(payload).chatId);
      const onScreen = screenCaller.answering;
      registry.handle(
        members.screen.watch,
        onScreen(({ on }) => screen.watch(on === true)),
      );
      registry.handle(members.screen.status, onScreen(screen.status));
      registry.handle(members.screen.ask, onScreen(screen.ask));
      registry.handle(members.screen.allow, onScreen(screen.allow));
      registry.handle(members.screen.decline, onScreen(screen.decline));
      registry.handle(members.screen.requestAccess, onScreen(screen.requestAccess));
      registry.handle(members.screen.look, onScreen(screen.look));
      registry.handle(
        members.control.step,
        controlCaller.answering((payload) => control.step(payload)),
      );
      registry.handle(
        members.control.end,
        controlCaller.answering(({ reason }) => control.end(reason)),
      );
      registry.handle(macWorker.grant, (_, payload) => worker.grant(chatOf(payload)));
      registry.handle(macWorker.revoke, (_, payload) => worker.revoke(chatOf(payload)));
    },

    startSteps: {
      serve: {
        "Esc in other apps": async () => {
          if (os === "darwin") escIsHeard = await desktop.shortcuts.areGlobal();
        },
      },
    },
    quitSteps: {
      stopIntake: {
        "Mac control": () => {
          control.end("done");
          control.stopWaiting();
          screen.stop();
        },
      },
    },
  };
}

/** Events go to the page that asked last. While none has, an agent's steps tell no page. */
function lastCaller<Event>(tell: (page: Page, event: Event) => void) {
  let page: Page | undefined;
  return {
    answering:
      <Sent extends unknown[], Reply>(answer: (...sent: Sent) => Reply | Promise<Reply>) =>
      async (sender: Sender, ...sent: Sent): Promise<Reply | Refusal> => {
        page = sender.page;
        try {
          return await answer(...sent);
        } catch (error) {
          return refusalOf(error);
        }
      },
    notify(event: Event): void {
      if (page) tell(page, event);
    },
  };
}
