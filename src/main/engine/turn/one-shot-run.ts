/** A process that lives for one turn: it gets the prompt, prints its records and exits. */
import type { Os } from "../../../platform/desktop.ts";
import { type TurnResult, turnFailure } from "../agent-events.ts";
import { UNFINISHED_MESSAGE } from "../engine-constants.ts";
import type { CliProcess } from "../processes/cli-process.ts";
import { removePromptFile, writePromptFile } from "../setup/private-prompt-file.ts";
import { withStanding } from "../setup/standing-prompt.ts";
import { startTimeLimit } from "./time-limit.ts";
import type { Turn } from "./turn.ts";
import { type StreamReader, TurnReader } from "./turn-reader.ts";
import {
  answeredEnding,
  crashedEnding,
  cutEnding,
  type Ending,
  interruptedEnding,
  lostSessionEnding,
  naturalEnding,
  type OwnLimit,
  stoppedBeforeStart,
  untilStopped,
} from "./turn-result.ts";

/** How one CLI's one-shot run differs from the usual one. */
export interface OneShotRules {
  /** Whether the CLI must be handed this prompt in a file. */
  promptInFile?(prompt: string, os: Os): boolean;
  /** The CLI's name in the error that tells that this file couldn't be written. */
  recipient?: string;
  /**
   * The CLI holds its session for seconds after its closing record. The turn ends with that record, and the
   * next turn waits until the process has exited.
   */
  lingers?: boolean;
  /** The CLI can begin a session as a copy of another one. */
  copies?: boolean;
  /** The CLI prints no closing record. A good exit after an answer or a finished step ends the turn. */
  endsWithExit?: boolean;
  /** What the CLI's error output says when it no longer has the session that it was to resume. */
  lostSession?: RegExp;
  ownLimit?: OwnLimit;
}

export async function runOnce(turn: Turn, stream: StreamReader, rules: OneShotRules): Promise<TurnResult> {
  const { services, settings, turnPrompt } = turn.setup;
  const sessionId = turn.sessionId();
  // The caller then sends the message to a new session, with the conversation so far.
  if (!sessionId && settings.copyOf && !rules.copies) return lostSessionEnding(turn).result;
  const free = rules.lingers && services.exiting.free(sessionId, settings.codexExitWaitMs);
  await untilStopped(turn, Promise.all([free, turn.setup.learnFacts()]));
  if (turn.stopped) return stoppedBeforeStart(turn);
  if (!rules.promptInFile?.(turnPrompt, services.shell.os)) return follow(turn, start(turn), stream, rules);

  const file = writePromptFile(services.shell, turnPrompt);
  if (!file) return turnFailure(`The message could not be handed to ${rules.recipient ?? "the agent"}.`);
  try {
    return await follow(turn, start(turn, file), stream, rules);
  } finally {
    removePromptFile(file);
  }
}

function start({ setup, sessionId }: Turn, promptFile?: string): CliProcess {
  const { services, choice, facts } = setup;
  const turnPrompt = withStanding(setup.turnPrompt, (!sessionId() && facts.words) || "");
  const prompt = promptFile
    ? `Read ${promptFile} and do what it asks. It holds the whole message.`
    : turnPrompt;
  const argv = setup.argv({ sessionId: sessionId(), prompt, promptFile });
  const cli = services.start(choice.cli, setup.launch(argv.args), setup.folder);
  if (!argv.promptOnArgv && !argv.promptFile) cli.write(turnPrompt);
  cli.endInput();
  return cli;
}

function follow(turn: Turn, cli: CliProcess, stream: StreamReader, rules: OneShotRules): Promise<TurnResult> {
  const { services, settings } = turn.setup;
  const { promise, resolve } = Promise.withResolvers<TurnResult>();
  const reader = new TurnReader(turn, stream);

  const limit = startTimeLimit(turn, cli, reader);
  const stopFollowing = settings.lean ? undefined : stream.follow?.(turn);
  turn.terminate = () => cli.kill();
  cli.listen({
    line(text) {
      if (turn.settled) return;
      reader.handleLine(text);
      const hasAnswered = reader.protocolDone && !reader.protocolError && !turn.stopped && !limit.struck;
      if (!rules.lingers || !hasAnswered) return;
      services.exiting.add(turn.sessionId(), cli.closed);
      settle(answeredEnding(turn));
    },
    close() {
      if (turn.settled) return;
      const { result, reports } = interruptedEnding(turn, limit.struck) ?? endingAtExit();
      settle({ result: { ...result, exitCode: cli.exitCode }, reports });
    },
  });
  return promise;

  function endingAtExit(): Ending {
    const didNothing = !reader.sawText && !reader.sawUsage;
    if (cli.exitCode && didNothing && rules.lostSession?.test(cli.stderr)) return lostSessionEnding(turn);
    // A CLI that exits before it has read its prompt breaks the pipe. Then its own last words say more.
    const inputError = cli.exitCode && cli.stderr.trim() ? "" : cli.inputFailure;
    const protocolError = reader.protocolError || inputError;
    const shortfall = stream.shortfall?.(cli.stderr) ?? {};
    if (shortfall.message || protocolError) return naturalEnding(turn, shortfall, protocolError);

    const { ownLimit } = rules;
    if (ownLimit?.sign.test(cli.stderr)) return cutEnding(turn, ownLimit, reader.sawText);
    if (cli.exitError) return crashedEnding(turn, cli.exitError);
    const complete = reader.protocolDone || (rules.endsWithExit && (reader.sawText || reader.sawUsage));
    const unfinished = { message: UNFINISHED_MESSAGE, resumable: "unfinished" } as const;
    return naturalEnding(turn, complete ? shortfall : { ...shortfall, ...unfinished }, "");
  }

  function settle({ result, reports }: Ending): void {
    turn.settled = true;
    limit.cancel();
    stopFollowing?.();
    reader.flush();
    for (const message of reports) reader.reportError(message);
    if (!cli.startFailure) turn.emit({ kind: "done" });
    resolve(result);
  }
}
