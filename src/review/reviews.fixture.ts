/** The reviews beside scripted agents, with real git and a real disk. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { git, repository } from "../../test/git.ts";
import { until } from "../../test/until.ts";
import { agentsFor, CODEX, given, onDisk, type Script, type Surroundings } from "../agents/agents.fixture.ts";
import type { ChatAddress } from "../contract/records/chat.ts";
import type { ReviewMessage } from "../contract/records/chat-message.ts";
import { createReviews } from "./index.ts";

/**
 * An issue to hand to `judges`, placed in the file that `turn` writes.
 */
export const CRASH = {
  severity: "CRITICAL",
  file: "a.txt",
  line: 1,
  title: "It crashes",
  issue: "It crashes.",
};

export async function reviewsFor(t: TestContext, surroundings?: Surroundings) {
  const app = agentsFor(t, surroundings);
  // Runs that hold the computer awake now, not a total: each start adds one and its release takes
  // it off, so 0 means that all were released.
  const awake = { runs: 0 };
  const reviews = createReviews(
    { ...app.host, home: app.folder },
    {
      ...{ agents: app.agents, projects: app.projects },
      memory: { reviewContext: async ({ files }) => `Lessons about ${files}` },
      skills: { instructionTexts: () => [{ file: "AGENTS.md", text: "Use tabs.", cut: false }] },
      keepAwake: {
        noteAgentRun() {
          awake.runs++;
          return () => void awake.runs--;
        },
      },
    },
  );
  // The reviews join after the participants that are already there, which are passed along again
  // to stay in the list.
  app.agents.setParticipants([...Object.values(app.agents.participants), reviews.participant]);
  reviews.operations!(app.registry);
  repository(app.repoPath);
  const chat = await app.newChat({ reviewerChoiceId: CODEX });

  return {
    ...{ ...app, reviews, chat, awake },
    file: (name: string) => join(app.repoPath, name),
    // Read from the disk, so it shows what was saved, not what is held in memory.
    reviewRows: (address: ChatAddress = chat) =>
      onDisk(address).messages.filter((row): row is ReviewMessage => row.kind === "review"),
    /** One turn in which the agent writes the file, and whatever is then made of it. Resolves when all that is over. */
    async turn(content: string, ...reviewer: Script[]): Promise<void> {
      // Scripts are queued before the message is sent, the writing agent's first and the
      // reviewer's after it, in the order in which they are to run.
      app.engine.next.push(() => void writeFileSync(join(app.repoPath, "a.txt"), content), ...reviewer);
      given(await app.zp.chatSend({ ...chat, text: `Write ${content}` }));
      // Waiting for the chat to be idle comes before the flush, so that the rows written last are
      // on disk when `reviewRows` looks.
      await until(() => !app.agents.isWorking(chat.chatId));
      await app.agents.flushChats();
    },
    commit: () => git(app.repoPath, "commit", "-am", "Work"),
  };
}

/**
 * A script that answers with a verdict as JSON text. `more` is spread last, so it can add fields
 * or replace `status` and `issues`.
 */
export const judges =
  (status: string, issues: object[] = [], more: object = {}): Script =>
  (agent) =>
    agent.tell({ kind: "text", text: JSON.stringify({ status, issues, ...more }) });
