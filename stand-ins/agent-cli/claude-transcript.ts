/** A session belongs to one login and one folder, and can be resumed nowhere else. */
import { appendFileSync, existsSync, mkdirSync, realpathSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join, sep } from "node:path";

/** A person's own login folder is not for a stand-in to write in. There every session counts as known. */
export function openTranscript(sessionId: string) {
  const login = process.env.CLAUDE_CONFIG_DIR?.trim() || join(homedir(), ".claude");
  const isScratch = [tmpdir(), realpathSync(tmpdir())].some((folder) => login.startsWith(folder + sep));
  const file = join(login, "projects", process.cwd().replaceAll(/[^a-z\d]/gi, "-"), `${sessionId}.jsonl`);
  return {
    exists: () => !isScratch || existsSync(file),
    add(record: object): void {
      if (!isScratch) return;
      mkdirSync(dirname(file), { recursive: true });
      appendFileSync(file, `${JSON.stringify(record)}\n`);
    },
  };
}
