/** Which commands the user's and a project's own rules let an agent run, as OpenCode reads such rules. */
import type { Fields } from "../loose-json.ts";

/**
 * The variable with these rules for `tamsel-job`: actions by pattern, as JSON. An agent's CLI can't apply them to a job,
 * because it sees only the words of `tamsel-job`.
 */
export const JOB_RULES = "TAMSEL_JOB_RULES";

/** What the last rule that matches says. Undefined if none does. */
export function actionOn(command: string, rules: Fields): unknown {
  return Object.entries(rules).findLast(([pattern]) => matches(command, pattern))?.[1];
}

/**
 * A star also stands for folders, and "ls *" matches "ls" too. A regular expression could take hours over a stranger's
 * pattern.
 */
export function matches(text: string, pattern: string): boolean {
  let [at, next, star, retried] = [0, 0, -1, 0];
  while (at < text.length) {
    if (pattern[next] === "*") {
      star = next++;
      retried = at;
    } else if (pattern[next] === "?" || pattern[next] === text[at]) {
      next++;
      at++;
    } else if (star >= 0) {
      next = star + 1;
      at = ++retried;
    } else return false;
  }
  return /^(\**| \*)$/.test(pattern.slice(next));
}
