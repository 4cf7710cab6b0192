/** The projects and chats of somebody who has worked with the app, with the lists that it keeps of them. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChatAddress } from "../../src/common/contract/records/chat.ts";
import { openStoreFile } from "../../src/main/base/files/store-file.ts";
import { newChat } from "../../src/main/chats/chat-record.ts";
import { chatPath, chatsDir } from "../../src/main/chats/disk/chat-paths.ts";
import { DEFAULT_MODE } from "../../src/main/clis/modes/index.ts";
import { OPUS } from "../../src/main/turns/agents.fixture.ts";
import { spent } from "../../src/main/usage/usage.fixture.ts";
import type { Computer } from "../app.ts";
import type { WorkPlace } from "./year-witness.ts";

export interface Amount {
  projects: number;
  chatsEach: number;
  /** How many chats of the first project have `longTurns` turns. All others are short. */
  longChats: number;
  longTurns: number;
}

const SHORT_TURNS = 3;
const FULL_ACCESS = { approvalLevel: "full", mode: DEFAULT_MODE, fullPermissions: true };
const DAY_MS = 24 * 3_600_000;

export const ANSWER = `The total is **right** now.

- Tax is rounded once, at the end.
- The invoice and the cart share one function.

\`\`\`ts
const total = sum(lines);
\`\`\`

${"Some words about the work. ".repeat(20)}`;

export function leaveWork(computer: Computer, amount: Amount): WorkPlace {
  const paths = Array.from({ length: amount.projects }, (_, number) =>
    join(computer.home, "code", `project-${number}`),
  );
  const chats = paths.map((repoPath, project) => {
    mkdirSync(chatsDir(repoPath), { recursive: true });
    return Array.from({ length: amount.chatsEach }, (_, number) => {
      const isLong = project === 0 && number < amount.longChats;
      const daysAgo = 1 + (360 * number) / amount.chatsEach;
      return writeChat(repoPath, isLong ? amount.longTurns : SHORT_TURNS, Date.now() - daysAgo * DAY_MS);
    });
  });
  const spaces = JSON.stringify(paths.map((path, number) => ({ id: `space-${number}`, path })));
  writeStore(computer, "page-store", "keys", { tamsel_agent_spaces: { text: spaces, revision: 1 } });
  const known = chats.map((ofProject) =>
    Object.fromEntries(ofProject.map(({ chatId }) => [chatId, FULL_ACCESS])),
  );
  writeStore(
    computer,
    "agent-chat-access",
    "projects",
    Object.fromEntries(paths.map((path, at) => [path, known[at]])),
  );
  return { shortId: chats[0]!.at(-1)!.chatId, longId: chats[0]![0]!.chatId };
}

function writeStore({ dataDir }: Computer, name: string, field: string, content: object): void {
  const report = (_: string, error: unknown) => {
    throw error;
  };
  openStoreFile({ file: join(dataDir, `${name}.json`), field, report }).write(content);
}

function writeChat(repoPath: string, turns: number, began: number): ChatAddress {
  const messages = Array.from({ length: turns }, (_, turn) => {
    const at = began + turn * 1000;
    const row = (id: string) => ({ id: `${id}-${turn}`, at, role: "assistant" });
    return [
      { ...row("q"), role: "user", kind: "text", text: `Question ${turn}` },
      { ...row("t"), kind: "tool", name: "Bash", text: "npm test" },
      { ...row("a"), kind: "text", text: ANSWER },
      spent(at, 40_000, 900, { id: `m-${turn}`, text: "" }),
    ];
  }).flat();
  const chat = { ...newChat({ agentName: "Helper", coderChoiceId: OPUS }, began), messages };
  const address = { repoPath, chatId: chat.id };
  writeFileSync(chatPath(address), JSON.stringify(chat));
  return address;
}
