/** The app's end of `tamsel-open`: it opens what an agent hands over in the preview of the agent's own chat. */
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import type { Host } from "../../base/host.ts";
import type { AgentCommand } from "../../tools/index.ts";
import type { PreviewPlaces } from "../places.ts";
import { checkAgentBrowserTarget } from "../tabs/targets.ts";
import { OPEN_MODE_FLAG } from "./shadow.ts";

const MAX_REQUEST_CHARS = 8192;
const MAX_ANSWER_MS = 2000;

export function createOpenCommand(
  { os, pages, mainWindow }: Pick<Host, "os" | "pages" | "mainWindow">,
  { placeOf }: Pick<PreviewPlaces, "placeOf">,
): AgentCommand {
  /** Without a window, or for what the preview can't show, the command turns to the system. */
  function open({ path, url }: Fields, { chatId, repoPath }: ChatAddress): boolean {
    if (!mainWindow.dashboard()) return false;
    const opener = { chat: chatId, place: placeOf(repoPath)?.key ?? "" };
    if (typeof path === "string") {
      if (!isShownFile(path)) return false;
      pages.push(zpAgent.members.onPreviewOpenPath, { path, ...opener });
      return true;
    }
    if (typeof url !== "string" || !/^(?:https?|file):\/\//i.test(url)) return false;
    const checked = checkAgentBrowserTarget(url);
    if (checked.ok) pages.push(zpAgent.members.onPreviewOpenUrl, { url: checked.url, ...opener });
    return checked.ok;
  }

  return {
    name: "tamsel-open",
    reads: () => true,
    olderNames: ["quenbar-open"],
    told: "`tamsel-open <file or address>` shows it in the preview panel beside the chat.",
    wrapperComment: [
      "Written by Tamsel. The BROWSER for this agent: a web page or a local",
      "file the preview reads opens in the in-app preview, anything else in the default app.",
    ],
    ...(os !== "win32" && {
      shadow: {
        wrapperComment: [
          "Written by Tamsel. A web page or a local file the preview reads opens in",
          `the in-app preview; everything else goes to the real ${os === "darwin" ? "/usr/bin/open" : "xdg-open"} unchanged.`,
        ],
        names: os === "darwin" ? ["open"] : ["open", "xdg-open"],
        flag: OPEN_MODE_FLAG,
        needs: "TAMSEL_OPEN_SOCK",
        system: os === "darwin" ? "/usr/bin/open" : "env -u BROWSER xdg-open",
      },
    }),
    variables: ({ wrapper }) => ({ BROWSER: wrapper }),
    socket: {
      name: "open-url.sock",
      label: "open-url",
      prefix: "TAMSEL_OPEN",
      maxRequestChars: MAX_REQUEST_CHARS,
      maxAnswerMs: MAX_ANSWER_MS,
      answer: (request, caller) => ({ ok: open(request, caller) }),
    },
  };
}

function isShownFile(path: string): boolean {
  if (!isAbsolute(path) || kindForPath(path) === "unsupported") return false;
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}
