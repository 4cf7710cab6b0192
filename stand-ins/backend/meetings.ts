/** The meetings half of the backend's stand-in. */
import { dirname } from "node:path";
import type { Half, Program } from "./half.ts";
import { createRecorder } from "./meetings/recorder.ts";

export function createMeetingsHalf(program: Program): Half {
  return createRecorder(program, dirname(process.env.ZP_DB_PATH ?? "."));
}
