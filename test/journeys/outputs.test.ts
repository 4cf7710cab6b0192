import assert from "node:assert/strict";
import { copyFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { git, repository } from "../git.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { makeProject, newChat, visitAgents } from "./visitor.ts";

const TABLE = '\uFEFF"city",sum\r\n"Bern",1\r\nChur,2';
const artifact = (name: string) => `.agent-artifact-main[aria-label="Open ${name}"]`;

test("a turn's edits lead from their card to the diff, and what it made opens from Artifacts and is edited there", async (t) => {
  const open = await openApp(t);
  const folder = repository(join(open.computer.home, "code", "shop"));
  writeFileSync(
    join(folder, "cart.ts"),
    Array.from({ length: 60 }, (_, at) => `export const price${at} = ${at};\n`).join(""),
  );
  git(folder, "add", "-A");
  git(folder, "commit", "-m", "Cart");
  open.computer.stage.play({
    claude: {
      turns: [
        [
          {
            edit: join(folder, "cart.ts"),
            old: "export const price40 = 40;",
            new: 'export const price40 = total("net"); // With tax.',
          },
          { write: join(folder, "sums.csv"), content: TABLE },
          { until: "seen" },
          { say: "The sums are in `sales.xlsx` and `letter.docx`." },
        ],
      ],
    },
  });
  const visitor = await visitAgents(open);
  const { page } = visitor;
  await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await visitor.type("Add the tax\n");
  await visitor.reads(".agent-edit-card [data-kind=add]", "With tax.");
  await savePicture(page, "outputs-edit-card");
  for (const name of ["sales.xlsx", "letter.docx"])
    copyFileSync(join(import.meta.dirname, "../files", name), join(folder, name));
  open.computer.stage.release("seen");

  await visitor.reads(".agent-changes-card", "2 files changed+4-1");
  await visitor.use(".agent-changes-head .t-btn");
  await visitor.reads(".agent-diff-gap", "37 unchanged lines");
  await visitor.use(".agent-diff-gap");
  await visitor.reads(".agent-diff-body", "price17 = 17");
  await savePicture(page, "outputs-changes");

  async function openArtifact(name: string): Promise<void> {
    await visitor.use("#agentArtifactsBtn");
    await visitor.use(artifact(name));
  }
  await visitor.sees("#agentArtifactsBtn.has-dot");
  await openArtifact("sales.xlsx");
  await visitor.reads(".agent-grid td[colspan='3']", "Sales & hours");
  await visitor.readsAll(".agent-sheet-tabs button", ["Sales", "Notes"]);
  await savePicture(page, "outputs-workbook");

  await openArtifact("letter.docx");
  const inDocument = (selector: string) =>
    page.run(
      `document.querySelector(".agent-viewer-document > div")?.shadowRoot?.querySelector("${selector}")?.textContent`,
    );
  await until(async () => (await inDocument("[role=link]")) === "the shop", "the Word file is drawn");
  assert.ok(!(await inDocument("[href]")));
  await savePicture(page, "outputs-document");

  await openArtifact("sums.csv");
  await visitor.use('[data-tip="Edit cells in this table"]');
  await visitor.sees(".is-editable:focus");
  await visitor.enter();
  await visitor.press("Tab");
  await visitor.type("1,5");
  await visitor.press("Control+s");
  await visitor.reads("#agentPreviewMeta", "comma separated");
  assert.equal(readFileSync(join(folder, "sums.csv"), "utf8"), TABLE.replace(",1", ',"1,5"'));
});
