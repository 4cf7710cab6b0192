/** Starting a CLI takes seconds, so a chat's process is started while the user types, and the message finds it waiting. */

import type { ChatAddress, ChatRecord, ComposerSettings } from "../../../common/contract/records/chat.ts";
import { cliOf, keepsProcess } from "../../../common/rules/clis/agent-clis.ts";
import { messageOf } from "../../base/page-registry.ts";
import { takesOver } from "../participants/briefing.ts";
import { withWholeThread } from "../participants/thread-record.ts";
import type { TurnServices } from "../turn-services.ts";
import { whyFolderIsUnusable } from "./run-env.ts";
import { chatTurnLaunch } from "./turn-agent.ts";
import { chatTurnSettings, objectionToAgent, threadAsideFor, withMessageSettings } from "./turn-settings.ts";

/** A process costs hundreds of megabytes: clearing the box and typing again must not start a second one. */
const PREWARM_EVERY_MS = 60_000;

type PrewarmRequest = ChatAddress & { settings?: Partial<ComposerSettings> };

/** Answers at once. `force` is for when the process that was last started is known to be gone. */
export function prewarmChat(
  services: TurnServices,
  request: PrewarmRequest,
  { force = false } = {},
): { ok: true; starting: true } | { ok: false; skipped: string } {
  const { runtimes, clock, log } = services;
  const { repoPath, chatId } = request;
  const logSkipped = (reason: string) =>
    log(`[agent-prewarm] skipped chat=${chatId || "-"} reason=${reason}`);
  const skip = (skipped: string) => {
    logSkipped(skipped);
    return { ok: false, skipped } as const;
  };

  const saved = services.chats.readChat(request);
  if (!saved) return skip("no-chat");
  if (whyFolderIsUnusable(services, repoPath, saved)) return skip("no-folder");
  const chat = withMessageSettings(services, saved, request.settings);
  const objection = notNow(services, chatId) || notThisChat(services, saved, chat);
  if (objection) return skip(objection);

  const settings = chatTurnSettings(services, repoPath, chat);
  if (objectionToAgent(settings)) return skip("level");
  if (threadAsideFor(services, chat, settings) !== (chat.threadAside ?? "")) return skip("thread-change");
  if (!services.folderSettings.isKnown(repoPath)) return skip("unused-project");
  const launch = JSON.stringify([settings, chat.sessionId]);
  const last = runtimes.startedAhead.get(chatId);
  if (!force && last?.launch === launch && clock.steady() - last.at < PREWARM_EVERY_MS)
    return skip("throttled");
  if (withWholeThread(services, request, chat) !== chat) return skip("handover");
  runtimes.startedAhead.set(chatId, { at: clock.steady(), launch });

  async function start(): Promise<void> {
    const address = { repoPath, chatId };
    const { options } = await chatTurnLaunch(services, {
      address,
      chat,
      settings,
      trigger: "user",
      text: "",
    });
    const meanwhile = notNow(services, chatId);
    if (meanwhile) return logSkipped(meanwhile);
    const outcome = await services.engine.createAgent(options).prewarm(() => notNow(services, chatId) !== "");
    if (outcome.ok) log(`[agent-prewarm] ${"started" in outcome ? "started" : "reused"} chat=${chatId}`);
    else logSkipped(outcome.skipped);
  }
  start().catch((error) => logSkipped(`failed ${messageOf(error).slice(0, 200)}`));
  return { ok: true, starting: true };
}

function notNow({ runtimes }: TurnServices, chatId: string): string {
  if (runtimes.isQuitting) return "quitting";
  if (runtimes.isClosed(chatId)) return "closed";
  return runtimes.isAnswering(chatId) ? "busy" : "";
}

function notThisChat({ chats, passes }: TurnServices, saved: ChatRecord, asked: ChatRecord): string {
  // Only a send moves a chat to another thread.
  if (chats.currentKey(saved) !== chats.currentKey(asked)) return "thread-change";
  if (!keepsProcess(cliOf(asked.coderChoiceId))) return "not-warm";
  if (passes.isRunning(saved.id, "context-note")) return "note-writing";
  return takesOver(asked) && !chats.threadToCopy(asked) ? "handover" : "";
}
