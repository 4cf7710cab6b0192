import type { Environment } from "../../base/system.ts";
import { notFoundWords } from "../processes/cli-process.ts";
import type { TurnSetup } from "./turn-setup.ts";

const LIMIT_MS = 15_000;
const MAX_CHARS = 1024 * 1024;

/**
 * Runs a turn's CLI for a short answer, with the turn's variables. It starts in the home folder, since some
 * CLIs run programs that lie in a project. Throws when it can't be started.
 */
export async function askCli(
  setup: TurnSetup,
  args: string[],
  env?: Environment,
): Promise<{ ok: boolean; stdout: string }> {
  const { services, choice } = setup;
  const cli = services.start(choice.cli, setup.launch(args, env), services.shell.home);
  const cancel = services.clock.after(LIMIT_MS, () => cli.killNow());
  let stdout = "";
  cli.listen({
    line(text) {
      if (stdout.length > MAX_CHARS) cli.killNow();
      else stdout += `${text}\n`;
    },
    close: cancel,
  });
  cli.endInput();
  await cli.closed;
  if (cli.startFailure) throw new Error(notFoundWords(choice.cli, cli.startFailure) || cli.startFailure);
  return { ok: cli.exitCode === 0, stdout };
}
