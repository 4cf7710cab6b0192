import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { storeLesson } from "../memory.fixture.ts";
import { hookOutput } from "./hook.ts";
import { runMemoryCommand } from "./memory-command.ts";

test("the command records, doubts, finds and forgets a lesson, and keeps a plan", async (t) => {
  const repoPath = scratchFolder(t);
  const env = { TAMSEL_MEMORY_REPO: repoPath, TAMSEL_MEMORY_BRANCH: "main", TAMSEL_AGENT_NAME: "Ada" };
  const steps: [line: string, ok: boolean, answer: RegExp][] = [
    ["trap|short|--proof|x", false, /^tamsel-memory trap: write the note as one sentence/],
    ["trap|Always squash release commits|--proof", false, /add --proof/],
    ["rule|Always squash|release commits|--proof=a=b|--files|a, b", true, /^Recorded decision m-\w{5}\./],
    ["stale|ID", false, /say why/],
    ["stale|ID|it|changed", true, /^Marked it to check/],
    ["FIND|squashing", true, /^• \[decision m-\w+, needs a check\] Always.*\n\n\(1 closest, by words/],
    [
      "show|ID",
      true,
      /Proof: a=b\nFiles: a, b\nNote: it changed \(Ada\)\nFrom: agent, Ada on .*confirmed 1 time, /,
    ],
    ["decision|always  SQUASH the release commits|--proof|x", true, /already recorded/],
    ["show", true, /1 active, 0 to check/],
    ["forget|ID|wrong", true, /^Archived it/],
    ["trap|Always squash release commits|--proof|x", true, /^That repeats/],
    ["decision|Never squash release commits|--proof|x", true, /^Recorded/],
    ["decision|Builds run on Node 20|--proof|x", true, /^Recorded/],
    ["decision|Builds run on Node 22|--proof|x", true, /^Recorded/],
    ["decision|All builds run on Node 22|--proof|x", true, /already recorded/],
    ["decision|Der Roman verwendet Gedankenstriche|--proof|x", true, /^Recorded/],
    ["decision|Der Roman verwendet keine Gedankenstriche|--proof|x", true, /^Recorded/],
    ["decision|Les notes sont en bas de page|--proof|x", true, /^Recorded/],
    ["decision|Les notes ne sont pas en bas de page|--proof|x", true, /^Recorded/],
    ["pin|m-00", false, /no note "m-00"/],
    ["goal", false, /nothing to record/],
    ["plan|add|a|retry", true, /^Added 1 plan step for main/],
    ["plan|test it|ship", true, /^Added 2 plan steps/],
    ["done|99", false, /steps 1 to 3/],
    ["done|2b", true, /^Marked step 2 done/],
    ["constructor|x", false, /unknown command/],
  ];
  let id = "";
  for (const [line, ok, answer] of steps) {
    const run = await runMemoryCommand(line.replace("ID", id).split("|"), env, repoPath);
    assert.match(run.text, answer, line);
    assert.equal(run.ok, ok, line);
    id ||= /m-\w{5}\b/.exec(run.text)?.[0] ?? "";
  }
  assert.match(await hookOutput("no JSON", env), /1\. \[PENDING\] add a retry \(Ada\).*2\. \[DONE\] test it/);
});

test("the hook tells a session each lesson about a file once, and leaves a chat's prompt alone", async (t) => {
  const repoPath = scratchFolder(t);
  const env = { TAMSEL_MEMORY_REPO: repoPath, TAMSEL_MEMORY_BRANCH: "main", TAMSEL_MANAGED_TURN: "1" };
  for (let at = 0; at < 5; at++) await storeLesson(repoPath, `lesson${at}number`, { files: ["a.ts"] });
  const told: number[] = [];
  for (const [tool_name, session_id] of [
    ["Bash", "one"],
    ["Read", "one"],
    ["Edit", "one"],
    ["Read", "one"],
    ["Read", "../two"],
  ]) {
    const payload = {
      hook_event_name: "PostToolUse",
      tool_name,
      session_id,
      tool_input: { file_path: join(repoPath, "a.ts") },
    };
    told.push((await hookOutput(JSON.stringify(payload), env)).split("•").length - 1);
  }
  assert.deepEqual(told, [0, 3, 2, 0, 3]);
  assert.equal(await hookOutput('{"prompt": "Hello"}', env), "");
});
