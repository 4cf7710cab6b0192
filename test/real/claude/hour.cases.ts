/** What an hour's work at Ask costs in cards, for somebody who allows for the chat what they have seen a few times. */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { browserBeside } from "../../../src/main/agent-browser/agent-browser.fixture.ts";
import { jobsBeside } from "../../../src/main/jobs/jobs.fixture.ts";
import { addMemory } from "../../../src/main/memory/memory.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { git, repository } from "../../git.ts";
import { serveSite } from "../../site.ts";
import { stepsOn } from "../browsing.ts";
import type { RealCase } from "../computer.ts";
import type { Part, Reply } from "../model-server.ts";

/**
 * What the agent does, and what the card says that the user gets for it, if any. With `true` it is the
 * command line itself.
 */
type Deed = [does: string | Part[] | ReturnType<typeof browse>, card?: string | true];

const write = (path: string, card?: string): Deed => [[{ write: path, content: "export {};\n" }], card];
const browse = stepsOn("mcp__tamsel_browser__browser");
const FORM = `<form action="/sent"><label>Count <input name="a"></label><button>Send</button></form>`;

export const CASES: Record<string, RealCase> = {
  async "an hour's work at Ask brings cards that say what will happen, and none for looks and repeats"(open) {
    const site = await serveSite({ "/": "<button>Add</button>", "/form": FORM, "/sent": "Thank you" });
    const [shop, form] = [site.url("/"), site.url("/form", "127.0.0.1")];
    const onShop = `On ${new URL(shop).host}:`;
    const hour: Record<string, Deed[]> = {
      "Mend the total": [
        ["git status && grep -rn total src"],
        ["npm test", true],
        write("src/total.js", "src/total.js"),
        ["npm test", true],
        write("src/total.test.js", "src/total.test.js"),
        ["npm test", true],
        ["npm test -- --reporter=dot"],
        ["npm run lint"],
        ["npm run build", true],
      ],
      "Push it": [
        ["git checkout -b fix/total", true],
        ["git add -A && git commit -m 'Mend the total'", true],
        ["git push -u origin fix/total", true],
        write("src/more.js"),
        ["git add -A && git commit -m 'Mend more'"],
        ["git push", true],
      ],
      "Look at the page": [
        ["tamsel-job start --key dev --label Server --command 'sleep 1' --background", true],
        ["tamsel-job status dev"],
        [browse({ action: "goto", url: shop }), `goto ${shop}`],
        write("src/page.js"),
        [browse({ action: "reload" }), `${onShop} reload`],
        [browse({ action: "click", ref: "Add" })],
        ["tamsel-memory trap 'The total is in cents' --proof 'npm test'", true],
      ],
      "Fill in the form": [
        [browse({ action: "goto", url: form }), `goto ${form}`],
        [
          browse({ action: "fill", ref: "Count", text: "7" }, { action: "click", ref: "Send" }),
          `On ${new URL(form).host}: fill textbox "Count" 7\nclick button "Send"`,
        ],
      ],
      "Do some small things": [
        ["sed -i s/1/2/ src/total.js", true],
        ["cat > src/x.js <<'EOF'\nexport {};\nEOF", true],
        ["npm test > .tamsel/proof/test.log", true],
        [`curl -s ${shop}`],
        ["find src -name '*.js' | xargs grep -l total", true],
        ["find src -name '*.js' -exec grep -l total {} +", true],
        ["for f in src/*.js; do wc -l $f; done", true],
        ["tamsel-memory tasks total"],
        ["tamsel-memory task t-1"],
        ["tamsel-job tail dev"],
        ["npm install left-pad", true],
        [
          [{ tool: "WebFetch", input: { url: "https://a.test/b", prompt: "What is it?" } }],
          "https://a.test/b",
        ],
      ],
    };
    const repliesTo = (deeds: Deed[]): Reply[] =>
      deeds.map(([does]) => (typeof does === "string" ? [{ run: does }] : does));
    const pc = await open({
      chat: { approvalLevel: "ask" },
      files: { "package.json": `{ "scripts": { "test": "true", "lint": "true", "build": "true" } }` },
      script: Object.fromEntries(
        Object.entries(hour).map(([cue, deeds]) => [cue, [...repliesTo(deeds), [{ say: "Done." }]]]),
      ),
    });
    repository(pc.project);
    const origin = join(pc.home, "origin.git");
    execFileSync("git", ["clone", "-q", "--bare", pc.project, origin]);
    git(pc.project, "remote", "add", "origin", origin);
    jobsBeside(pc.app());
    addMemory(pc.app());
    const close = await browserBeside(pc.app());
    let seen = 0;
    try {
      for (const [cue, deeds] of Object.entries(hour)) {
        const turn = pc.send(cue);
        const cards = await pc.answerAll(turn, ({ detail }) => {
          if (/^npm install|a\.test/.test(detail)) return "deny";
          return ++seen > 3 ? "session" : "allow";
        });
        given(await turn);
        const expected = deeds
          .filter(([, card]) => card)
          .map(([does, card]) => (card === true ? does : card));
        assert.deepEqual(
          cards.map(({ detail }) => detail.replace(`${pc.project}/`, "")),
          expected,
        );
      }
    } finally {
      site.close();
      await close();
    }
  },
};
