/** A session belongs to one login and one folder, and can be resumed nowhere else. */
import { appendFileSync, existsSync, mkdirSync, readFileSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, sep } from "node:path";
import { fieldsOf, parseJson } from "../../src/common/rules/loose-json.ts";
import { loginFolder } from "./claude-settings.ts";

/** A user's own login folder is not for a stand-in to write in. There every session counts as known. */
export function openTranscript(sessionId: string) {
  const login = loginFolder();
  const isScratch = [tmpdir(), realpathSync(tmpdir())].some((folder) => login.startsWith(folder + sep));
  const file = join(login, "projects", process.cwd().replaceAll(/[^a-z\d]/gi, "-"), `${sessionId}.jsonl`);
  const lines = isScratch && existsSync(file) ? readFileSync(file, "utf8").split("\n") : [];
  return {
    exists: !isScratch || lines.length > 0,
    /** What the session's earlier processes added. */
    earlier: lines.map((line) => fieldsOf(parseJson(line))),
    add(record: object): void {
      if (!isScratch) return;
      mkdirSync(dirname(file), { recursive: true });
      appendFileSync(file, `${JSON.stringify(record)}\n`);
    },
  };
}
