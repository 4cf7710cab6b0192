/** Plays a story in the real view, and tells what was done and what is wrong in the end. */
import { chatRecord, exchange, project } from "../../../../../../test/pages/agents/records.ts";
import { bridge, reloadAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { frame } from "../../../../../../test/pages/harness.ts";
import { seededRandom } from "../../../../../../test/random.ts";
import { dialog } from "../../../../design/dialog.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { focusedPane } from "../../model/panes.ts";
import { openComposer, PROJECT } from "../composer.fixture.ts";
import { ACTS, BY_KEYBOARD, type Scene } from "./acts.fixture.ts";
import { Agents } from "./agents.fixture.ts";
import { click } from "./hand.fixture.ts";
import { LateMain } from "./late-main.fixture.ts";
import { Ledger } from "./ledger.fixture.ts";
import { QUICKEST_HAND_MS, type Step } from "./story.fixture.ts";

const BLOG = project("blog");
/** Long enough for every answer, so that nothing is still due. */
const LONGEST_MS = 1000;

export interface Outcome {
  acts: string[];
  faults: string[];
}

export async function play(story: readonly Step[]): Promise<Outcome> {
  const chats = ["a", "b", "c", "d"].map((id) => ({
    // Equally old, so that they are listed in the same order in each run.
    ...chatRecord({ id, updatedAt: 1, messages: exchange("Hello", "Hello.") }),
    repoPath: (id < "c" ? PROJECT : BLOG).path,
  }));
  await openComposer({}, { projects: [PROJECT, BLOG], chats });
  const agents = new Agents(bridge);
  const main = new LateMain(bridge, story[0]?.seed ?? 0);
  const ledger = new Ledger(bridge, [PROJECT.id, BLOG.id, "default"], main.failed);
  const scene: Scene = { ledger, agents, chance: seededRandom(0), reload, wait: () => main.pass(LONGEST_MS) };
  const acts: string[] = [];
  try {
    for (const { act, seed, pauseMs } of story) {
      scene.chance = seededRandom(seed);
      main.beginStep(seed);
      if (!BY_KEYBOARD.includes(act)) await pause(QUICKEST_HAND_MS);
      returnToBox();
      const done = await ACTS[act]!(scene);
      if (done) acts.push(`${done}${pauseMs > 0 ? ` (${pauseMs} ms)` : ""}`);
      if (pauseMs > 0) await pause(pauseMs);
      dialog.close(true);
    }
    await settle();
    return { acts, faults: ledger.faults(agents.reasons) };
  } finally {
    main.end();
  }

  /** What was refused has the caret again. Whoever sees that clicks into the message box first. */
  function returnToBox(): void {
    if (document.activeElement?.closest(".agent-msg-editor, .agent-approval"))
      click(messageBox(focusedPane()));
  }

  async function pause(ms: number): Promise<void> {
    await main.pass(ms);
    await frame();
  }

  async function reload(): Promise<void> {
    // What is still being saved would be lost with the page.
    await main.pass(LONGEST_MS);
    main.endPage();
    await main.passUntil(reloadAgentsView());
  }

  /** Everything that waits goes on its way, and all agents finish. */
  async function settle(): Promise<void> {
    for (let calm = 0; calm < 2; calm++) {
      await main.pass(LONGEST_MS);
      await frame();
      dialog.close(true);
      if (!main.isIdle || agents.atWork.length > 0) calm = 0;
      for (const chatId of agents.atWork) agents.end(chatId, "Done.");
    }
  }
}
