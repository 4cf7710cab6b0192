/** The reviews beside scripted agents, with real git and a real disk. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { repository } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { ReviewMessage } from "../../common/contract/records/chat-message.ts";
import {
  agentsFor,
  CODEX,
  given,
  type OpenAgents,
  onDisk,
  type Script,
  type Surroundings,
} from "../turns/agents.fixture.ts";
import { createReviews } from "./index.ts";

export const CRASH = {
  severity: "CRITICAL",
  file: "a.txt",
  line: 1,
  title: "It crashes",
  issue: "It crashes.",
};

/** The domain beside open chats, taking part in its turns. */
export function reviewsBeside(
  { rooms, turns, host, registry }: Pick<OpenAgents, "rooms" | "turns" | "host" | "registry">,
  awake = { runs: 0 },
  notices: string[] = [],
) {
  const reviews = createReviews(host, {
    ...rooms,
    memory: {
      reviewContext: async ({ files }) => `Lessons about ${files}`,
      branchGoal: async (_, branch) => `Finish ${branch}`,
    },
    skills: { instructionTexts: () => [{ file: "AGENTS.md", text: "Use tabs.", cut: false }] },
    notifyAgentChat: (_, __, ___, title = "") => void notices.push(title),
    keepAwake: {
      noteAgentRun() {
        awake.runs++;
        return () => void awake.runs--;
      },
    },
  });
  turns.setParticipants([...Object.values(turns.participants), reviews.participant]);
  reviews.operations!(registry);
  return reviews;
}

export async function reviewsFor(t: TestContext, surroundings?: Surroundings) {
  const app = agentsFor(t, surroundings);
  const awake = { runs: 0 };
  const notices: string[] = [];
  const reviews = reviewsBeside(app, awake, notices);
  repository(app.repoPath);
  const chat = await app.newChat({ reviewerChoiceId: CODEX });

  return {
    ...app,
    reviews,
    chat,
    awake,
    notices,
    file: (name: string) => join(app.repoPath, name),
    reviewRows: (address: ChatAddress = chat) =>
      onDisk(address).messages.filter((row): row is ReviewMessage => row.kind === "review"),
    /** One turn in which the agent writes the file, with its review. Resolves when both are over. */
    async turn(content: string, ...reviewer: Script[]): Promise<void> {
      app.engine.next.push(() => void writeFileSync(join(app.repoPath, "a.txt"), content), ...reviewer);
      given(await app.zp.chatSend({ ...chat, text: `Write ${content}` }));
      await until(() => !app.turns.isWorking(chat.chatId));
      await app.chats.saveAll();
    },
  };
}

export const judges =
  (status: string, issues: object[] = [], more: object = {}): Script =>
  (agent) =>
    agent.tell({ kind: "text", text: JSON.stringify({ status, issues, ...more }) });
