/**
 * The browser that agents drive: each chat has a tab of its own in the preview column, where the user watches and can
 * take over. The engine is loaded when the first agent asks for it.
 */
import { readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { isUntitled, NEW_CHAT, shownName } from "../../common/rules/chats/agent-chat-name.ts";
import { CLI_FACTS, cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Attachments } from "../attachments/index.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { checkAgentBrowserTarget, type Preview } from "../preview/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import { onlyLooks } from "./actions.ts";
import { isClosedFile } from "./closed-files.ts";
import { CALL_LIMIT_MS, MAX_REQUEST_CHARS } from "./commands/limits.ts";
import type { BrowserReply } from "./engine.ts";

const BROWSES =
  "opens and tests web pages, local dev servers included, in a panel the user watches. Prefer it for anything web.";

export interface AgentBrowser extends Domain {
  readonly command: AgentCommand;
  readonly participant: TurnParticipant;
}

/** As of the chat's last launch: the words of its tab's strip, the tab's place, and the agent's rights. */
interface ChatNote {
  agent: string;
  chatTitle: string;
  folder: string;
  /** The user is asked before the agent presses anything. */
  isAsking: boolean;
  hasFullAccess: boolean;
}

const MAX_TITLE_CHARS = 80;

interface AgentBrowserNeeds {
  preview: Pick<Preview, "openAgentTab">;
  attachments: Pick<Attachments, "newDrop">;
}

export function createAgentBrowser(host: Host, { preview, attachments }: AgentBrowserNeeds): AgentBrowser {
  const { resourcesPath } = host.desktop.app;
  const notes = new Map<string, ChatNote>();
  const noteOf = (chatId: string) =>
    notes.get(chatId) ?? { agent: "", chatTitle: "", folder: "", isAsking: true, hasFullAccess: false };

  const engine = onFirstUse(async () => {
    const { createBrowserEngine } = await import("./engine.ts");
    return createBrowserEngine({
      script: readFileSync(join(resourcesPath, "host", "in-page.js"), "utf8"),
      checkAddress: checkAgentBrowserTarget,
      openTab(chat, url, driver) {
        const { agent, chatTitle, folder } = noteOf(chat);
        return preview.openAgentTab(url, {
          owner: { agent, chatTitle, chat, busy: true, takenOver: false },
          folder,
          driver,
        });
      },
      show(chat, page, state) {
        const { agent, chatTitle } = noteOf(chat);
        page.setOwner({ agent, chatTitle, chat, ...state });
      },
      isAsking: (chat) => noteOf(chat).isAsking,
      isClosedFile: (chat, path) => !noteOf(chat).hasFullAccess && isClosedFile(path, host),
    });
  });
  const handBack = (chatId: string) => engine.loaded?.handBack(chatId);

  /** A shell hands on text alone, so a command gets the path of its picture. */
  async function withFile({ image, ...reply }: BrowserReply): Promise<BrowserReply & { file?: string }> {
    if (!image) return reply;
    const file = await attachments.newDrop("page.jpg");
    await writeFile(file, Buffer.from(image, "base64"), { flag: "wx", mode: 0o600 });
    return { ...reply, file };
  }

  return {
    command: {
      name: "tamsel-browser",
      reads: onlyLooks,
      told: `\`tamsel-browser\` ${BROWSES}`,
      toldForMcp: `The \`tamsel_browser\` tool ${BROWSES}`,
      wrapperComment: [
        "Written by Tamsel. Drives this chat's tab in the in-app preview:",
        "tamsel-browser goto <url>, read, click <ref>, fill <ref> <text>, screenshot.",
      ],
      variables: () => ({
        TAMSEL_BROWSER_MCP: toolScript(agentToolsDir(resourcesPath), "tamsel-browser-mcp"),
      }),
      socket: {
        name: "agent-browser.sock",
        label: "preview browser",
        prefix: "TAMSEL_BROWSER",
        maxRequestChars: MAX_REQUEST_CHARS,
        maxAnswerMs: CALL_LIMIT_MS,
        refuse: (text) => ({ ok: false, text }),
        async answer({ toFile, ...request }, { chatId }) {
          const startedAt = host.clock.now();
          let ok = false;
          try {
            const reply = await (await engine.load()).run(chatId, request);
            ok = reply.ok;
            return toFile ? await withFile(reply) : reply;
          } finally {
            host.analytics.track("browser_automation_completed", {
              operation: "apply",
              success: ok,
              duration_ms: host.clock.now() - startedAt,
              trigger: "agent",
            });
          }
        },
      },
    },
    participant: {
      name: "agent-browser",
      begin(turn) {
        const { chatId } = turn.address;
        if (turn.trigger !== "background_continuation") handBack(chatId);
        // A message that the running turn takes in is one of the user's too.
        return {
          onEvent: ({ kind }) => kind === "joined" && handBack(chatId),
        };
      },
      launch({ address: { chatId, repoPath }, chat, settings }) {
        const cli = cliOf(chat.coderChoiceId);
        notes.set(chatId, {
          agent: cli && CLI_FACTS[cli].label.replace(/ Code$/, ""),
          chatTitle: isNamed(chat) ? shownName(chat).slice(0, MAX_TITLE_CHARS) : "",
          folder: chat.cwd || repoPath,
          isAsking: settings.approval === "ask",
          hasFullAccess: settings.full,
        });
        return { options: { openPage: () => engine.loaded?.pageOf(chatId) } };
      },
      stop({ chatId }) {
        engine.loaded?.stop(chatId);
        return undefined;
      },
      chatDeleted({ chatId }) {
        engine.loaded?.release(chatId);
        notes.delete(chatId);
      },
    },
  };
}

/** Before its first answer a chat may have no name that would tell the user which one is meant. */
function isNamed(chat: ChatRecord): boolean {
  const name = shownName(chat);
  return name !== NEW_CHAT && !isUntitled(name);
}
