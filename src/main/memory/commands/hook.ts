/**
 * What Claude Code's hook answers: the memory block for a prompt in a terminal, and in every session the lessons
 * about a file right after a tool has touched it.
 */
import { isAbsolute, relative } from "node:path";
import { type Fields, fieldsOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import type { Environment } from "../../base/system.ts";
import { sessionBlock } from "../recall/block.ts";
import { isAboutAny } from "../recall/pick.ts";
import { formatLine } from "../store/lesson.ts";
import { activeEntries, recordUse } from "../store/lessons.ts";
import { fileIn, type MemoryPlace, memoryOf } from "../store/place.ts";
import { lines, uniqueList } from "../store/texts.ts";

const FILE_TOOLS = ["Read", "Edit", "Write", "MultiEdit", "NotebookEdit", "NotebookRead"];
const FILE_NOTES_MAX = 3;
const SENT_IDS_KEPT = 500;

/** Empty when there is nothing to say. */
export async function hookOutput(input: string, env: Environment): Promise<string> {
  const { TAMSEL_MEMORY_REPO: repoPath, TAMSEL_MEMORY_BRANCH: branch } = env;
  const payload = fieldsOf(parseJson(input));
  const hookEventName = payload.hook_event_name === "PostToolUse" ? "PostToolUse" : "UserPromptSubmit";
  // A chat's message carries the block itself.
  if (!repoPath || !branch || (hookEventName === "UserPromptSubmit" && env.TAMSEL_MANAGED_TURN === "1"))
    return "";

  const place = await memoryOf(repoPath);
  const prompt = textOf(payload.prompt ?? payload.user_prompt ?? payload.userPrompt);
  const additionalContext = await (hookEventName === "PostToolUse"
    ? fileNotes(place, payload)
    : sessionBlock(place, branch, prompt));
  return additionalContext && JSON.stringify({ hookSpecificOutput: { hookEventName, additionalContext } });
}

/** Each lesson is told once in a session. */
async function fileNotes(
  place: MemoryPlace,
  { tool_name, tool_input, session_id, permission_mode }: Fields,
): Promise<string> {
  const input = fieldsOf(tool_input);
  const file = textOf(input.file_path ?? input.notebook_path ?? input.path).trim();
  if (!file || !FILE_TOOLS.includes(textOf(tool_name))) return "";
  const path = (isAbsolute(file) && relative(place.repoPath, file)) || file;
  const session = textOf(session_id)
    .replaceAll(/[^\w.-]/g, "")
    .slice(0, 80);
  const sentFile = session && fileIn(place, "sent", `${session}.json`);
  const stored = readJsonFile(sentFile);
  const sent = uniqueList(stored.state === "read" && stored.value);

  const about = (await activeEntries(place)).filter(isAboutAny([file, path]));
  const hits = about.filter(({ id }) => !sent.includes(id)).slice(0, FILE_NOTES_MAX);
  if (hits.length === 0) return "";
  const ids = hits.map(({ id }) => id);
  try {
    if (sentFile)
      writeWhole(sentFile, JSON.stringify([...sent, ...ids].slice(-SENT_IDS_KEPT)), {
        within: place.repoPath,
      });
  } catch {
    // The lessons may then be told again.
  }
  await recordUse(place, ids, Date.now());
  // A Planner doesn't have the command.
  const flag = permission_mode === "plan" ? "" : ', and flag the note with tamsel-memory stale <id> "why"';
  return lines(
    `Project memory about ${path}, from Tamsel (the user did not type this). Trust the code you see if it disagrees${flag}.`,
    ...hits.map((entry) => formatLine(entry)),
  );
}
