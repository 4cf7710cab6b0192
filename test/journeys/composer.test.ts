/** From the composer to the agent: a dropped picture, another agent's skill, a question at the side, a suggestion. */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { writeWhole } from "../../src/main/base/files/whole-file.ts";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { CONVERSATION, makeProject, newChat, savedChat, visitAgents } from "./visitor.ts";

test("the composer", async (t) => {
  const open = await openApp(t);
  const { stage, home } = open.computer;
  const visitor = await visitAgents(open);
  const { page } = visitor;

  await t.test("the Up key brings back no message with a secret, not even an earlier one", async () => {
    stage.play({ claude: { turns: [1, 2, 3].map((turn) => [{ say: `Answer ${turn}` }]) } });
    const kept = async () =>
      JSON.parse(String(await page.run("localStorage.tamsel_agent_prompt_history_by_chat")))[0][1];
    async function send(text: string, turn: number): Promise<void> {
      await visitor.press("Control+L");
      await visitor.fill(text);
      await visitor.reads(CONVERSATION, `Answer ${turn}`);
      await visitor.sees("#agentStopBtn[hidden]");
    }

    await send("use sk-4711-08", 1);
    assert.deepEqual(await kept(), ["use sk-4711-08"]);
    await visitor.use("#agentEnvBtn");
    await visitor.sees("#agentEnvPop input:focus");
    await visitor.seesFrame();
    await visitor.fill("API_KEY", "sk-4711-08");
    await until(async () => (await kept()).length === 0, "the earlier message goes");
    await visitor.press("Escape");
    await send("sk-4711-08 again", 2);
    await send("thanks", 3);
    assert.deepEqual(await kept(), ["thanks"]);
  });

  await t.test("a picture and a skill reach the agent, and a side question is answered", async () => {
    const turn = [{ say: "Looking." }, { until: "asked" }, { shell: "tamsel-skills show charts" }];
    stage.play({ claude: { turns: [turn], lean: [{ say: "the cart" }] } });
    writeWhole(join(home, ".codex/skills/lint/SKILL.md"), "---\ndescription: Lints.\n---\n");
    const folder = await makeProject(open, visitor, "shop");
    const chatId = await newChat(visitor);

    const wide = `{ const c = Object.assign(document.createElement("canvas"), { width: 3000, height: 2000 }); c.toDataURL() }`;
    const picture = join(home, "Bild\u202fä.png");
    writeFileSync(picture, Buffer.from(String(await page.run(wide)).split(",")[1]!, "base64"));
    await visitor.dropFiles({ x: 700, y: 300 }, [picture]);
    await until(() => page.run(`document.querySelector("#agentAttachments img")?.naturalWidth === 3000`));
    await visitor.type("/lin");
    await visitor.reads(".agent-slash__name", "/lint");
    await visitor.type("\nthis\n");
    await visitor.reads(CONVERSATION, "Looking.");

    const heard = stage
      .calls("claude")
      .flatMap(({ input }) => input)
      .join("\n");
    assert.match(
      heard,
      /- \/lint \(a Codex skill\): read .*\d+-Bild--\.png \(a link to .*\.png, .*\)\\n\\n\/lint this/,
    );
    const sent = Buffer.from(/"data":"([^"]+)"/.exec(heard)![1]!, "base64");
    assert.deepEqual([sent.readUInt32BE(16), sent.readUInt32BE(20)], [1568, 1045]);

    await visitor.type("which part?\n");
    await visitor.reads(".agent-side", "the cart");
    await until(() => savedChat(folder, chatId).sideAnswers?.length === 1);
    stage.release("asked");
    await visitor.reads(CONVERSATION, "Skill tamsel-formats:charts, from Tamsel.");
    await until(() =>
      page.run(`document.getElementById("agentComposerInput").placeholder.startsWith("the cart")`),
    );
    await visitor.reads(".agent-side", "which part?");
  });
});
