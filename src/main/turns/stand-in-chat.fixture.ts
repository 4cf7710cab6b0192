/** A chat on a CLI's stand-in, through the whole domain and the real engine. */
import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { AgentScript } from "../../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import type { ComposerSettings, NewChat } from "../../common/contract/records/chat.ts";
import { type AgentCli, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { CODEX, given, OPUS, onDisk, openAgents, rowsOf } from "./agents.fixture.ts";

export const CHOICES: Record<AgentCli, string> = {
  claude: OPUS,
  codex: CODEX,
  agy: "agy:gemini-3.8-flash-medium",
  grok: "grok:grok-4.7",
  muse: "muse:muse-spark-1.3",
  kimi: "kimi:k3",
  opencode: "opencode:stand-in/small",
  cursor: "cursor:auto",
};

export interface ChatSetting extends Partial<NewChat> {
  /** Further variables of the app. */
  env?: Record<string, string>;
}

export async function standInChat(
  t: TestContext,
  cli: AgentCli,
  script: AgentScript,
  setting: ChatSetting = {},
) {
  const { env: more, ...fields } = setting;
  const stage = openStage();
  t.after(async () => {
    await app.close();
    stage.close();
    assert.deepEqual(app.faults, []);
  });
  const folder = scratchFolder(t);
  const { command } = CLI_FACTS[cli];
  function start() {
    const started = openAgents(folder, { env: { PATH: process.env.PATH, ...stage.env, ...more } });
    started.switches.agentApprovalPicker = true;
    return started;
  }
  stage.play({ [command]: script });
  let app = start();
  const chat = await app.newChat({ coderChoiceId: CHOICES[cli], ...fields });
  const messages = () => onDisk(chat).messages;
  const path = (name: string) => join(chat.repoPath, name);

  return {
    stage,
    chat,
    app: () => app,
    /** Resolves when the turn is over. */
    send: (text: string, settings?: Partial<ComposerSettings>) =>
      app.zp.chatSend({ ...chat, text, settings }),
    stop: () => app.zp.chatStop(chat),
    saved: () => onDisk(chat),
    rows: () => rowsOf(onDisk(chat)),
    tools: () => messages().filter((row) => row.kind === "tool"),
    errors: () => messages().filter((row) => row.kind === "error"),
    /** What each turn was charged. */
    usages: () => messages().flatMap((row) => (row.kind === "meta" ? [row.usage] : [])),
    /** The runs of the CLI that were given a message which holds these words. */
    runsWith: (words: string, program = command) =>
      stage.calls(program).filter(({ input }) => input.some((line) => line.includes(words))),
    /** Null when the project has no such file. */
    file: (name: string) => (existsSync(path(name)) ? readFileSync(path(name), "utf8") : null),
    /** The words of the answers as far as the window was sent them live. */
    streamed: () =>
      app.events
        .map((event) => (event.kind === "delta" && event.channel === "text" ? event.text : ""))
        .join(""),

    /** Waits for a card, and answers it. */
    async decide(decision: "allow" | "session" | "deny") {
      const { approval } = await until(async () => {
        const cards = (await app.open(chat)).messages.filter((row) => row.kind === "approval");
        return cards.find((card) => card.approval.state === "waiting");
      }, "an approval card");
      given(await app.zp.chatApproval({ ...chat, requestId: approval.requestId, decision }));
      return approval;
    },

    async restart(): Promise<void> {
      await app.close();
      assert.deepEqual(app.faults, []);
      app = start();
    },
  };
}
