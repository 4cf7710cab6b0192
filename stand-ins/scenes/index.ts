/** Every scene by the word that plays it. A feature keeps its own in a file beside this one. */
import { agentScenes } from "./agents.ts";
import { dictationScenes } from "./dictation.ts";
import { meetingScenes } from "./meetings.ts";
import type { Scene } from "./scene.ts";

export const SCENES: Readonly<Record<string, Scene>> = {
  ...dictationScenes,
  ...meetingScenes,
  ...agentScenes,
};
