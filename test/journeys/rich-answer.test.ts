import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { AT_REST, makeProject, newChat, QUESTIONS, visitAgents } from "./visitor.ts";

const ANSWER = `The rates are in rates.bin, and gone.ts is no more. See https://example.com/rates.

\`\`\`chart
{"title":"Rates","labels":["a","b"],"data":[1,2]}
\`\`\`

\`\`\`diagram
{"nodes":[{"id":"a","title":"Cart"},{"id":"b","title":"Tax"}],"edges":[{"from":"a","to":"b"}]}
\`\`\`

Which rate?

\`\`\`choices
["Full", "Reduced"]
\`\`\``;

test("an answer draws its chart and diagram and opens its file; an option is sent, and then corrected", async (t) => {
  const app = await openApp(t);
  app.computer.stage.play({ claude: { turns: [[{ say: ANSWER }], [{ say: "Noted." }]] } });
  const visitor = await visitAgents(app);
  const folder = await makeProject(app, visitor, "shop");
  mkdirSync(join(folder, "data"));
  writeFileSync(join(folder, "data", "rates.bin"), "");
  await newChat(visitor);
  await visitor.type("where are the rates\n");
  await visitor.sees(".agent-turn:has(.agent-turn-footer):has(.agent-diagram svg):has(agent-chart-plot)");
  await visitor.readsAll("[data-file]", ["rates.bin"]);
  assert.equal(
    await visitor.page.run(`document.querySelector("[data-file]").dataset.file`),
    join(folder, "data", "rates.bin"),
  );

  await visitor.use('[aria-label="Copy diagram as image"]');
  const copied = `navigator.clipboard.read().then(([item]) => item.types.includes("image/png"))`;
  await until(() => visitor.page.run(copied), "the picture is on the clipboard");
  await visitor.page.run(
    `document.querySelector(".agent-md-link").dispatchEvent(new MouseEvent("contextmenu"))`,
  );
  await visitor.sees("[data-analytics-id=chat_link_qr]");
  await visitor.page.run(`document.querySelector("[data-analytics-id=chat_link_qr]").click()`);
  await visitor.sees(".agent-link-qr img[src^='data:image/png']");
  await savePicture(visitor.page, "link-qr");
  await visitor.use("[data-analytics-id=chat_link_qr_done]");

  await visitor.use("[data-file]");
  await visitor.reads("#agentPreviewTabs", "rates.bin");
  await visitor.sees("agent-chart-plot canvas");
  await savePicture(visitor.page, "rich-answer");

  await visitor.use("button.agent-choice");
  await visitor.readsAll(QUESTIONS, ["where are the rates", "Full"]);
  await visitor.sees(".agent-turn ~ .agent-turn .agent-turn-footer");
  await visitor.sees(AT_REST);
  await visitor.use('.agent-turn ~ .agent-turn [aria-label="Edit and send again"]');
  await visitor.type(" rate\n");
  await visitor.readsAll(QUESTIONS, ["where are the rates", "Full rate"]);
});
