/**
 * English learning on the video pages of the preview: the user pauses, clicks a word of the captions, and is told what
 * it means there. Read when the first such page opens, or when the preview asks for the switch.
 */
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { AppTheme } from "../../common/contract/records/app.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { isWatchPage } from "../../common/rules/videos/watch-page.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { runProgram } from "../base/programs/run-program.ts";
import type { Chats } from "../chats/index.ts";
import type { Clis } from "../clis/index.ts";
import type { Preview } from "../preview/index.ts";
import type { Turns } from "../turns/index.ts";
import type { AskAi } from "./lookups.ts";

export interface EnglishNeeds {
  chats: Chats;
  clis: Pick<Clis, "models">;
  turns: Pick<Turns, "cheapPass" | "startPassAhead">;
  preview: Pick<Preview, "followWebTabs">;
  theme(): AppTheme;
  /** For tests: tells a video's page, in place of the rule for the real site. */
  isVideoPage?(address: string): boolean;
}

export interface English extends Domain {
  themeChanged(): void;
}

export function createEnglish(host: Host, needs: EnglishNeeds): English {
  const { chats, clis, turns, preview, theme, isVideoPage = isWatchPage } = needs;
  const { clock, dataDir, desktop, os, pages } = host;
  const { members } = zpAgent;
  /** The chat whose agent explains the words. */
  let chat: ChatAddress | null = null;

  const english = onFirstUse(async () => {
    const [{ createEnglishHost }, { createDictionary }, { openWordsStore }, { sheetForOverlay }] =
      await Promise.all([
        import("./english-host.ts"),
        import("./dictionary.ts"),
        import("./words-store.ts"),
        import("./overlay-sheet.ts"),
      ]);
    const built = (name: string) => readFileSync(join(desktop.app.resourcesPath, "host", name), "utf8");
    return createEnglishHost({
      clock,
      theme,
      isVideoPage,
      askAi,
      store: openWordsStore({
        clock,
        file: join(dataDir, "english-learning.json"),
        report: host.errors.reportError,
      }),
      script: built("video-overlay.js"),
      css: sheetForOverlay(built("video-overlay.css")),
      lookInDictionary: createDictionary({ os, run: runProgram }),
      onSettings: (settings) => pages.push(members.onEnglishSettings, settings),
    });
  });

  /**
   * Asks by a pass, which has no tools, since captions are a stranger's words. The pass runs in a folder
   * without a project's instructions.
   */
  const askAi: AskAi = async (prompt, stop) => {
    const record = chat && chats.readChat(chat);
    if (!record) throw new Error("Open an agent chat first: English learning uses its AI.");
    const { findChoice, listChoices } = clis.models;
    const choices = listChoices();
    const known = findChoice(record.coderChoiceId);
    const choiceId = (known ?? choices.find(({ cli }) => cli === "claude") ?? choices[0])?.id ?? "";
    const loginId = cliOf(choiceId) === cliOf(record.coderChoiceId) ? chats.threadLoginOf(record) : undefined;
    const cwd = join(dataDir, "english-learning");
    mkdirSync(cwd, { recursive: true });
    // There is no limit here, because the caller has its own, which holds for every CLI.
    const run = { on: { choiceId, cwd, loginId }, timeoutMs: 0, aheadKey: "english-learning" };
    const { ok, error, texts } = await turns.cheapPass({ ...run, kind: "english", prompt, stop });
    // A fresh CLI is started for the next word. It knows nothing of this word's captions.
    if (ok) void turns.startPassAhead(run).catch(() => {});
    if (!ok) throw new Error(error || "The AI did not answer.");
    return texts.join("");
  };

  function nameChat(payload: unknown): void {
    const { repoPath, chatId } = fieldsOf(payload);
    if (repoPath && chatId) chat = { repoPath: textOf(repoPath), chatId: textOf(chatId) };
  }

  preview.followWebTabs({
    async changed(view) {
      if (english.loaded || isVideoPage(view.state().url)) (await english.load()).tabChanged(view);
    },
    closed: (view) => english.loaded?.tabClosed(view),
  });

  return {
    themeChanged: () => english.loaded?.themeChanged(),
    operations(registry) {
      registry.handle(members.englishGet, async () => ({
        ok: true,
        settings: (await english.load()).settings(),
      }));
      registry.handle(
        members.englishSet,
        async (_, payload) => {
          nameChat(payload);
          return { ok: true, settings: (await english.load()).setSettings(fieldsOf(payload)) };
        },
        { refused: { ok: false, error: "Only the dashboard can change English learning." } },
      );
      registry.onNotice(members.englishChat, (_, payload) => nameChat(payload));
    },
    quitSteps: { requested: { "word meanings": () => english.loaded?.closeAll() } },
  };
}
