/** What each CLI may say at any moment of the race test. */
import type { seededRandom } from "../../../test/random.ts";
import type { AgentCli } from "../../common/rules/clis/agent-clis.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import {
  ACP_CHOICES,
  acp,
  answerQuestion,
  isQuestioned,
  lastRequest,
  repliesTo,
  SESSION,
} from "./acp/acp.fixture.ts";
import { type Puppet, says } from "./engine.fixture.ts";
import { agy, codex, muse, RESULTS, sentAs } from "./rpc.fixture.ts";

type Random = ReturnType<typeof seededRandom>;

export interface Player {
  choiceIds: string[];
  chats: number;
  /** Endings that this CLI's turns must reach, beside those that every CLI must. */
  endings?: string[];
  /** It may end any turn as cancelled, which counts as a stop. */
  cancelsItself?: true;
  /** Each gives the record that the process prints. */
  lines: Record<string, (cli: Puppet, random: Random) => object>;
  /** What a healthy process does by itself between two moves, without which few turns would get far. */
  carryOn?(cli: Puppet, random: Random): void;
  /** A request to act, for a CLI that makes any. */
  asks?(id: string): object | object[];
  takesBack?(id: string): object;
  /** Whether this process is one that can be answered. */
  isKept(cli: Puppet): boolean;
  /** For each answer that the request got, whether it was a yes. */
  answersTo(cli: Puppet, id: string): boolean[];
}

const CLAUDE: Player = {
  choiceIds: ["claude:opus", "claude:opus", "claude:sonnet"],
  chats: 2500,
  endings: ["agents left"],
  lines: {
    init: () => says.init,
    text: () => says.text("Words"),
    result: () => says.result(),
    "another result": () => says.result(),
    "odd result": (_, random) =>
      random.pick([says.report(), says.result({ num_turns: 0 }), says.result({ is_error: true })]),
    background: (_, random) => random.pick([says.listed(["t"]), says.listed([]), says.started("t")]),
    "background command": () => says.listed(["t"], "local_bash"),
    "task ends": (_, random) => says.ended("t", random.pick(["completed", "stopped"])),
    echo: (cli) => says.echo(cli.heard.findLast((record) => record.uuid)),
    "answer the app"(cli, random) {
      const request_id = cli.heard.findLast(({ type }) => type === "control_request")?.request_id;
      const subtype = random.pick(["success", "success", "error"]);
      return {
        type: "control_response",
        response: { subtype, request_id, response: { cancelled: random.next() < 0.7 } },
      };
    },
  },
  asks: says.asks,
  takesBack: (request_id) => ({ type: "control_cancel_request", request_id }),
  isKept: ({ launch }) => launch.args.includes("--input-format"),
  answersTo: (cli, id) =>
    cli.heard
      .map(({ response }) => fieldsOf(response))
      .filter(({ request_id }) => request_id === id)
      .map(({ response }) => fieldsOf(response).behavior === "allow"),
};

function acpPlayer(choiceId: string): Player {
  const answer = (cli: Puppet, outcome: object) => ({ id: lastRequest(cli).id, ...outcome });
  return {
    choiceIds: [choiceId],
    chats: 500,
    lines: {
      text: (_, random) => acp.text("Words", random.pick(["s1", "s1", "child"])),
      call: () => acp.update({ sessionUpdate: "tool_call", toolCallId: "c1" }),
      "own turn ends": (_, random) =>
        acp.grok({ sessionUpdate: "turn_completed", stop_reason: random.pick(["end_turn", "cancelled"]) }),
      "answer the app": (cli) => answer(cli, { result: { ...SESSION, stopReason: "end_turn" } }),
      "odd answer": (cli, random) =>
        answer(
          cli,
          random.pick([
            { result: { stopReason: "cancelled" } },
            { error: {} },
            { error: { message: "Session not found" } },
          ]),
        ),
      "other request": (_, random) => ({
        id: "other",
        method: random.pick(["cursor/create_plan", "fs/write_text_file"]),
      }),
      "one-shot end": () => ({ type: "end" }),
    },
    carryOn(cli, random) {
      if (random.below(5) === 0) return;
      if (isQuestioned(cli)) answerQuestion(cli);
      else if (lastRequest(cli).method !== "session/prompt") cli.print(answer(cli, { result: SESSION }));
    },
    asks: acp.asks,
    isKept: ({ launch }) => ["acp", "stdio"].includes(launch.args.at(-1) ?? ""),
    answersTo: (cli, id) => repliesTo(cli, id).map((reply) => String(reply).startsWith("allow")),
  };
}

const agrees = (cli: Puppet) => ({
  id: lastRequest(cli).id,
  result: RESULTS[String(lastRequest(cli).method)],
});
const refuses = (cli: Puppet) => ({ id: lastRequest(cli).id, error: {} });

const CODEX: Player = {
  choiceIds: ["codex:m", "codex:n"],
  chats: 500,
  lines: {
    agrees,
    refuses,
    text: () => codex.item({ type: "agentMessage", text: "Words" }),
    "reads a join": (cli) =>
      codex.item({ type: "userMessage", clientId: sentAs(cli, "turn/steer").at(-1)?.clientUserMessageId }),
    end: (_, random) => codex.completed(random.pick(["completed", "completed", "interrupted", "failed"])),
    "one-shot end": () => ({ type: "turn.completed" }),
  },
  carryOn(cli, random) {
    if (random.below(3) > 0) cli.print(agrees(cli));
    else if (lastRequest(cli).method === "turn/start") cli.print(codex.started);
  },
  asks: codex.asks,
  takesBack: (requestId) => codex.inTurn("serverRequest/resolved", { requestId }),
  isKept: ({ launch }) => launch.args[0] === "app-server",
  answersTo: (cli, id) =>
    cli.heard
      .filter((record) => record.id === id)
      .map(({ result }) => fieldsOf(result).decision === "accept"),
};

const AGY: Player = {
  choiceIds: ["agy:m", "agy:m", "agy:n"],
  chats: 500,
  lines: {
    init: () => agy.init,
    text: () => agy.step({ step_type: "agent_response", text_delta: "Words" }),
    result: (_, random) => agy.result({ status: random.pick(["SUCCESS", "SUCCESS", "ERROR"]) }),
  },
  isKept: ({ launch }) => launch.args.includes("--input-format"),
  answersTo: () => [],
};

const MUSE: Player = {
  choiceIds: ["muse:m", "muse:n"],
  chats: 500,
  cancelsItself: true,
  lines: {
    agrees,
    refuses,
    text: () => muse.tells("item/completed", { item: { kind: "agentMessage", text: "Words" } }),
    end: (_, random) => muse.completed(random.pick(["completed", "completed", "cancelled", "failed"])),
    "one-shot end": () => ({ payload_type: "run.terminal.completed" }),
  },
  carryOn: (cli, random) => random.below(5) > 0 && cli.print(agrees(cli)),
  asks: muse.asks,
  takesBack: (approvalId) => muse.tells("approval/resolved", { approvalId, resolvedBy: "judge" }),
  isKept: ({ launch }) => launch.args[0] === "serve",
  answersTo: (cli, id) =>
    sentAs(cli, "approval/decide")
      .filter(({ approvalId }) => approvalId === id)
      .map(({ choiceId }) => choiceId === "yes"),
};

export const PLAYERS: Record<AgentCli, Player> = {
  claude: CLAUDE,
  codex: CODEX,
  agy: AGY,
  muse: MUSE,
  grok: acpPlayer(ACP_CHOICES.grok),
  kimi: acpPlayer(ACP_CHOICES.kimi),
  opencode: acpPlayer(ACP_CHOICES.opencode),
  cursor: acpPlayer(ACP_CHOICES.cursor),
};
