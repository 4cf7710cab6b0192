import type { Action } from "../agent-cli/script.ts";
import type { Scene } from "./scene.ts";

const FAULT = {
  severity: "CRITICAL",
  file: "cart.ts",
  line: 1,
  title: "The total is a cent too high",
  issue: "The sum starts at one.",
  suggestion: "Start at zero.",
};
const verdict = (status: string, issues: object[]): Action[] => [
  { pause: 4000 },
  { say: JSON.stringify({ status, summary: "The total.", issues }) },
];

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
  terminal: {
    about: "Claude in a terminal: type it a message there, and Codex reviews what it changes",
    terminal: {
      agentName: "Cart",
      coderChoiceId: "claude:claude-fable-5-1",
      reviewerChoiceId: "codex:gpt-5.5",
    },
    programs: {
      claude: {
        turns: [
          [
            { say: "I'll add the total to cart.ts." },
            // The app looks every three seconds whether the agent works.
            { pause: 4000 },
            { write: "cart.ts", content: "export let total = 1;\n", output: "Wrote 1 line to cart.ts" },
            { say: "The cart has its total." },
          ],
          [
            { pause: 4000 },
            { edit: "cart.ts", old: "= 1", new: "= 0", output: "Updated cart.ts" },
            { say: "The total starts at zero now." },
          ],
        ],
      },
      codex: { reviews: [verdict("CHANGES_REQUESTED", [FAULT]), verdict("APPROVED", [])] },
    },
  },
};
