/** Chats, turns and the engine, as the dashboard meets them, on a computer of its own that has one real CLI. */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import type { ChatAddress, ComposerSettings, NewChat } from "../../src/common/contract/records/chat.ts";
import type { ApprovalRow } from "../../src/common/contract/records/chat-message.ts";
import type { ApprovalAnswer } from "../../src/common/contract/turns.ts";
import { CLI_FACTS } from "../../src/common/rules/clis/agent-clis.ts";
import { helpersBeside } from "../../src/main/helpers/helpers.fixture.ts";
import type { Helpers } from "../../src/main/helpers/index.ts";
import { given, onDisk, openAgents, rowsOf } from "../../src/main/turns/agents.fixture.ts";
import { scratchFolder } from "../folders.ts";
import { until } from "../until.ts";
import { type ModelScript, openModelServer } from "./model-server.ts";
import { type CliSetting, installName, REAL_CLIS, type RealCli } from "./real-clis.ts";

export interface Setting extends CliSetting {
  script: ModelScript;
  /** Another CLI than the case's own, for a case that needs two. */
  cli?: RealCli;
  /** A further CLI on the same computer, with a model service of its own that follows the same script. */
  beside?: RealCli | "another";
  /** The project's files, by path. */
  files?: Record<string, string>;
  chat?: Partial<NewChat>;
  /** Further environment variables of the app. */
  env?: Record<string, string>;
  /** Makes the CLI believe that root has started it. */
  asRoot?: boolean;
  /**
   * Puts the home folder outside the temporary one, as on a user's computer. A sandbox leaves the temporary
   * folder open.
   */
  isApart?: boolean;
}

export type RealComputer = Awaited<ReturnType<typeof realComputer>>;
export type OpenComputer = (setting: Setting) => Promise<RealComputer>;
export type RealCase = (open: OpenComputer, t: TestContext) => Promise<void>;

export async function realComputer(t: TestContext, cli: RealCli, setting: Setting) {
  t.after(async () => {
    await app.close();
    model.close();
    otherModel?.close();
    assert.deepEqual(app.faults, []);
  });
  const folder = scratchFolder(t, setting.isApart ? "/var/tmp" : undefined);
  const home = join(folder, "home");
  const project = join(folder, "project");
  for (const [path, text] of Object.entries(setting.files ?? {})) writeFile(join(project, path), text);

  const model = await openModelServer(cli.wire, setting.script, project);
  const beside = setting.beside === "another" ? REAL_CLIS.find((other) => other !== cli) : setting.beside;
  const otherModel = beside && (await openModelServer(beside.wire, setting.script, project));
  if (beside) provideProgram(beside, home, setting, t.name);
  const bin = provideProgram(cli, home, setting, t.name);
  const env = {
    HOME: home,
    TMPDIR: setting.isApart ? "/tmp" : folder,
    SHELL: "/bin/bash",
    PATH: `${bin}:${process.env.PATH}`,
    ...cli.configure(home, model.url, setting),
    ...(otherModel && beside?.configure(home, otherModel.url, setting)),
    ...setting.env,
  };
  let helpers: Helpers;
  function start() {
    const started = openAgents(folder, { env });
    started.switches.agentApprovalPicker = true;
    helpers = helpersBeside(started);
    return started;
  }
  let app = start();
  const chat: ChatAddress = await app.newChat({ coderChoiceId: cli.choiceId, ...setting.chat });

  return {
    home,
    project,
    model,
    /** The model service of the CLI that `beside` names. */
    otherModel,
    otherChoice: beside?.choiceId,
    chat,
    app: () => app,
    helpers: () => helpers,
    /**
     * Sends a message. Resolves when its turn is over. If a mode is given, the user chooses it first, and
     * they say yes to settings that the project brings.
     */
    async send(text: string, settings?: Partial<ComposerSettings>) {
      if (settings?.mode) given(await app.zp.chatSetModels({ ...chat, mode: settings.mode }));
      const message = { ...chat, text, settings };
      const outcome = await app.zp.chatSend(message);
      if (!outcome.brings) return outcome;
      given(await app.zp.useSettings({ folder: outcome.brings.folder, areUsed: true }));
      return app.zp.chatSend(message);
    },
    saved: () => onDisk(chat),
    rows: () => rowsOf(onDisk(chat)),
    /** Null when the project has no such file. */
    file: (path: string) =>
      existsSync(join(project, path)) ? readFileSync(join(project, path), "utf8") : null,
    write: (path: string, text: string) => writeFile(join(project, path), text),
    /** The words of the answer as far as the window was sent them live. */
    streamed: () =>
      app.events
        .map((event) => (event.kind === "delta" && event.channel === "text" ? event.text : ""))
        .join(""),

    /** Waits for a card, and answers it. */
    async decide(decision: "allow" | "session" | "deny", message = "") {
      const { approval } = await until(async () => {
        const cards = (await app.open(chat)).messages.filter((row) => row.kind === "approval");
        return cards.find((card) => card.approval.state === "waiting");
      }, "an approval card");
      given(await app.zp.chatApproval({ ...chat, requestId: approval.requestId, decision, message }));
      return approval;
    },

    /** Says no to every card until the turn is over. Returns what they asked for. */
    async denyAll(turn: Promise<unknown>): Promise<string[]> {
      return (await this.answerAll(turn, () => "deny")).map(({ detail }) => detail);
    },

    /** Answers every card until the turn is over. Returns the cards. */
    async answerAll(
      turn: Promise<unknown>,
      answerTo: (card: ApprovalRow) => ApprovalAnswer["decision"],
    ): Promise<ApprovalRow[]> {
      const answered: ApprovalRow[] = [];
      let isOver = false;
      void turn.finally(() => {
        isOver = true;
      });
      await until(async () => {
        const cards = (await app.open(chat)).messages.filter((row) => row.kind === "approval");
        const card = cards.find(({ approval }) => approval.state === "waiting")?.approval;
        if (!card) return isOver;
        const answer = { ...chat, requestId: card.requestId, decision: answerTo(card) };
        if ((await app.zp.chatApproval(answer)).ok) answered.push(card);
        return false;
      }, "the end of a turn whose every card is answered");
      return answered;
    },

    /** Starts the app again. It has these further variables from now on. */
    async restart(more: Record<string, string> = {}): Promise<void> {
      Object.assign(env, more);
      await app.close();
      assert.deepEqual(app.faults, []);
      app = start();
    },
  };
}

/**
 * Writes a script that starts the CLI, and returns its folder. With TAMSEL_REAL_TRAFFIC=<a folder that
 * anybody may write to, not under /tmp> the script records there what each process was told and what it
 * printed. The stand-ins are made from such records.
 */
function provideProgram(cli: RealCli, home: string, { asRoot }: Setting, caseName: string): string {
  const { TAMSEL_REAL_CLIS: clis = "", TAMSEL_REAL_TRAFFIC: traffic } = process.env;
  const program = join(clis, installName(cli), "node_modules", cli.program);
  const log = traffic && `'${join(traffic, caseName.replaceAll(/\W+/g, "-"))}'.$$`;
  const recorded = log ? `< <(tee ${log}.in) > >(tee ${log}.out) 2> >(tee ${log}.err >&2)` : "";
  const line = `exec ${asRoot ? "unshare --map-root-user" : ""} '${program}' "$@" ${recorded}`;
  const bin = join(home, "bin");
  writeFile(join(bin, CLI_FACTS[cli.id].command), `#!/bin/bash\n${line}\n`, 0o755);
  // A login shell sets PATH anew before it reads this.
  writeFile(join(home, ".profile"), `PATH='${bin}':"$PATH"\n`);
  return bin;
}

function writeFile(path: string, text: string, mode?: number): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode });
}
