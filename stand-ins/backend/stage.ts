/** A test's side of the backend's stand-in. */
import { dirname, join } from "node:path";
import { writeWhole } from "../../src/main/base/files/whole-file.ts";
import type { Call, Stage } from "../stage.ts";
import { BACKEND_PROGRAM, BACKEND_SCENARIO, type BackendScenario } from "./scenario.ts";

export interface BackendStage {
  /** The stage's variables, and the one that names the scenario. */
  readonly env: Record<string, string>;
  /** Sets the scenario, for the backend that runs and for every later one. */
  play(scenario: BackendScenario): void;
  starts(): Call[];
  /** What the latest backend was asked, each as "POST /api/hotkey/start". */
  requests(): string[];
}

export function stageBackend(stage: Stage): BackendStage {
  const file = join(dirname(stage.env.HOME!), "backend", "scenario.json");
  let take = 0;
  const play = (scenario: BackendScenario) => writeWhole(file, JSON.stringify({ ...scenario, take: take++ }));
  const starts = () => stage.calls(BACKEND_PROGRAM);
  play({});
  return {
    env: { ...stage.env, [BACKEND_SCENARIO]: file },
    play,
    starts,
    requests: () =>
      (starts().at(-1)?.input ?? [])
        .map((line) => JSON.parse(line))
        .map(({ method, path }) => `${method} ${path}`),
  };
}
