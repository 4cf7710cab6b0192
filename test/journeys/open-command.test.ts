import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { newChat, visitAgents } from "./visitor.ts";

test("what an agent opens in its shell appears beside its chat", {
  skip: process.platform === "win32",
}, async (t) => {
  const open = await openApp(t);
  const visitor = await visitAgents(open);
  await newChat(visitor);
  open.computer.stage.play({
    claude: { turns: [[{ shell: "echo '# The plan' > plan.md && open plan.md && echo opened" }]] },
  });
  await visitor.fill("Show me the plan");
  await visitor.reads("#agentPreviewTabs [role=tab]", "plan.md");
  await visitor.reads("#agentPreviewDom", "The plan");
  await savePicture(visitor.page, "opened-by-an-agent");
});
