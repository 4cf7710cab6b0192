/** The backend program's other way to run: `--transcribe <file> --db <database>` prints what one sound file says. */
import { followScenario } from "./scenario.ts";
import { openTranscriptions } from "./transcriptions.ts";

export function transcribeOne(words: readonly string[]): void {
  const after = (flag: string) => words[words.indexOf(flag) + 1] ?? "";
  try {
    const scenario = followScenario(() => {});
    console.log(openTranscriptions(after("--db")).transcribe(after("--transcribe"), scenario()).text);
    process.exit(0);
  } catch (error) {
    console.error((error as Error).message);
    process.exit(1);
  }
}
