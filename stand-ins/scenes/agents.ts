import type { Scene } from "./scene.ts";

export const agentScenes: Record<string, Scene> = {
  agents: {
    about: "your next message to Claude gets a whole turn, with a command and a new file",
    programs: {
      claude: {
        turns: [
          [
            { think: "The tests first, then the greeting." },
            { run: "npm test", output: "12 passed, 0 failed" },
            { say: "All tests pass. Now the greeting." },
            { write: "greeting.md", content: "# Hello\n\nThis file was written in a demo.\n" },
            { say: "I have written **greeting.md**, and all 12 tests are green.", paceMs: 40 },
          ],
        ],
      },
    },
  },
};
