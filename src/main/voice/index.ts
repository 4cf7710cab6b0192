/**
 * Wren, the spoken assistant: the user's OpenAI key, what a talk costs, its reminders, the voice lock and podcasts. The
 * talk itself runs in the dashboard (`pages/dashboard/voice/`). All but the settings and the key's store is read on first use.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Refusal } from "../../common/contract/answers.ts";
import type { DueReminder, VoiceLogEntry } from "../../common/contract/records/voice.ts";
import { zpVoice } from "../../common/contract/voice.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { NOT_TURNED_ON } from "../../common/rules/voice/not-turned-on.ts";
import type { Page, Sender } from "../../platform/desktop.ts";
import { accountFolder } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import type { Notifications } from "../notifications/index.ts";
import type { Preview } from "../preview/index.ts";
import type { VoiceAgent } from "./agent.ts";
import { openKeyStore } from "./key.ts";
import { openAiUrl } from "./openai.ts";
import { openVoiceSettings } from "./settings.ts";
import { voiceStatus } from "./status.ts";

export interface VoiceNeeds {
  preview: Pick<Preview, "webTab">;
  notifications: Pick<Notifications, "showCard">;
}

export interface Voice extends Domain {
  /** The user's word on whether Wren may see the screen. */
  readonly screenConsent: { isGiven(): boolean; give(): void };
  /** Has Wren say the reminder. False while no talk is on. */
  sayNow(due: DueReminder): boolean;
  /** Ends the talk for an account that is being deleted. */
  stopTalk(): void;
}

export function createVoice(host: Host, { notifications, preview }: VoiceNeeds): Voice {
  const { account, analytics, clock, dataDir, desktop, env, pages } = host;
  const report = host.errors.reportError;
  const { members } = zpVoice;
  const settings = openVoiceSettings({ folder: dataDir, report, analytics });
  const keys = openKeyStore({ folder: dataDir, secrets: host.secrets, report });
  const available = () => host.features().wren === true && !account.isBeingDeleted();
  /** The page that has a talk on. */
  let livePage: Page | null = null;

  const agent = onFirstUse(async () => {
    const { createVoiceAgent } = await import("./agent.ts");
    return createVoiceAgent(host, { settings, keys, available, openAiUrl: openAiUrl(env.TAMSEL_OPENAI_URL) });
  });
  const reminders = onFirstUse(async () => {
    const { createWrenReminders } = await import("./reminders/wren-reminders.ts");
    const made = createWrenReminders({
      userDataDir: dataDir,
      clock,
      report,
      isAvailable: available,
      showCard: notifications.showCard,
      sayNow,
    });
    const start = () => {
      if (!host.quit.isQuitting()) made.start();
    };
    // At the app's start the account's rights come a moment later, and without them no reminder shows.
    account.onFeaturesChanged(start);
    start();
    return made;
  });
  const lock = onFirstUse(async () => {
    const [{ createVoiceLock }, { openVoiceprints }] = await Promise.all([
      import("./lock/voice-lock.ts"),
      import("./lock/voiceprints.ts"),
    ]);
    const voiceprints = openVoiceprints({
      program: join(desktop.app.resourcesPath, "backend", "tamsel-voiceprint"),
      // Meetings tell their speakers apart with the same models.
      modelsDir: () => join(accountFolder(dataDir, account.currentUser()), "models", "diarizer"),
      env,
      os: host.os,
      clock,
    });
    const log = (entry: VoiceLogEntry) =>
      void agent
        .load()
        .then(({ logAction }) => logAction(entry))
        .catch(() => {});
    return createVoiceLock({ userDataDir: dataDir, clock, report, voiceprints, log });
  });

  const podcast = onFirstUse(async () => {
    const { createWrenPodcast } = await import("./podcast/wren-podcast.ts");
    const script = readFileSync(join(desktop.app.resourcesPath, "host", "video-page.js"), "utf8");
    return createWrenPodcast({ clock, tab: preview.webTab, script });
  });

  /** For operations that do something. Those that only take something back work also while Wren is off. */
  const whenOn =
    <Part>(load: () => Promise<Part>) =>
    async () => {
      if (!available()) throw new PlainError(NOT_TURNED_ON);
      return load();
    };

  function sayNow(due: DueReminder): boolean {
    if (!livePage || livePage.isDestroyed() || livePage.isCrashed()) return false;
    pages.pushTo(livePage, members.reminders.onDue, due);
    return true;
  }

  function setLive(page: Page, isLive: boolean): void {
    if (isLive) livePage = page;
    else if (livePage === page) livePage = null;
  }

  return {
    screenConsent: {
      isGiven: () => settings.read().seeScreen,
      give: () => void settings.change({ seeScreen: true }),
    },
    sayNow,
    stopTalk: () => pages.push(members.onEnd, undefined),

    operations(registry) {
      registry.handle(members.status, () => voiceStatus(available(), keys, settings));
      agentOperations(registry, agent.load);
      registry.handle(
        members.reminders.call,
        answering(whenOn(reminders.load), ({ call }, asked) => call(asked)),
      );
      registry.handle(
        members.podcast,
        answering(whenOn(podcast.load), ({ handle }, command) => handle(command)),
      );
      registry.handle(members.reminders.live, ({ page }, { live }) => {
        setLive(page, live === true);
        return { ok: true };
      });
      const { lock: lockMembers } = members;
      registry.handle(
        lockMembers.status,
        answering(lock.load, ({ status }) => status()),
      );
      registry.handle(
        lockMembers.prepare,
        answering(whenOn(lock.load), async ({ prepare }) => {
          await prepare();
          return { ok: true as const };
        }),
      );
      registry.handle(
        lockMembers.enroll,
        answering(whenOn(lock.load), ({ enroll }, { clips }) => enroll(clips)),
      );
      registry.handle(
        lockMembers.stopEnrolling,
        answering(lock.load, ({ stopEnrolling }) => stopEnrolling()),
      );
      registry.handle(
        lockMembers.setOn,
        answering(whenOn(lock.load), ({ setOn }, { on }) => setOn(on)),
      );
      registry.handle(
        lockMembers.forget,
        answering(lock.load, ({ forget }) => forget()),
      );
      registry.handle(
        lockMembers.check,
        answering(whenOn(lock.load), ({ check }, { pcm }) => check(pcm)),
      );
      // A preview page is drawn inside the dashboard, which puts the orb above it by itself.
      registry.handle(members.orbLayer.update, () => ({ shown: false }));
    },

    startSteps: {
      afterWindow: {
        reminders: () =>
          existsSync(join(dataDir, "voice-agent-reminders.json")) ? reminders.load() : undefined,
      },
    },
    quitSteps: {
      stopIntake: { reminders: () => reminders.loaded?.stop() },
      release: { "voice lock": () => lock.loaded?.stop(), podcasts: () => podcast.loaded?.closeAll() },
    },
  };
}

function agentOperations(registry: PageRegistry, load: () => Promise<VoiceAgent>): void {
  const { members } = zpVoice;
  registry.handle(
    members.setKey,
    answering(load, ({ setKey }, { key }) => setKey(key)),
  );
  registry.handle(members.clearKey, async () => (await load()).clearKey());
  registry.handle(
    members.setSettings,
    answering(load, ({ setSettings }, changes) => setSettings(changes)),
  );
  registry.handle(
    members.sample,
    answering(load, ({ sample }, { voice }) => sample(voice)),
  );
  registry.handle(
    members.startCall,
    answering(load, ({ startCall }, offer) => startCall(offer)),
  );
  registry.handle(
    members.think,
    answering(load, ({ think }, asked) => think(asked)),
  );
  registry.handle(
    members.remember,
    answering(load, ({ remember }, { text }) => remember(text)),
  );
  registry.handle(members.forget, async () => (await load()).forget());
  registry.handle(members.oldMemory, async () => (await load()).readMemory());
  registry.handle(
    members.log,
    answering(load, ({ logAction }, entry) => logAction(entry)),
  );
  registry.handle(members.usage, async (_, entry) => (await load()).addUsage(entry));
  registry.handle(
    members.usageSummary,
    answering(load, ({ usageSummary }, asked) => usageSummary(asked)),
  );
}

/** A failure is answered with its sentence. */
function answering<Part, Sent extends unknown[], Reply>(
  load: () => Promise<Part>,
  answer: (part: Part, ...sent: Sent) => Reply | Promise<Reply>,
): (sender: Sender, ...sent: Sent) => Promise<Reply | Refusal> {
  return async (_, ...sent) => {
    try {
      return await answer(await load(), ...sent);
    } catch (error) {
      return refusalOf(error);
    }
  };
}
