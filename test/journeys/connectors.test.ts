import assert from "node:assert/strict";
import { test } from "node:test";
import { newComputer } from "../app.ts";
import { until } from "../until.ts";
import { allowAccount, CONVERSATION, visit, visitAgents } from "./visitor.ts";

const ACCOUNT = "#view-connectors section:first-of-type .settings-row";

test("a mailbox is turned on before a first message and read by the agent, and a calendar's meeting is announced", async (t) => {
  const computer = await newComputer(t);
  const open = await computer.open();
  const command = "tamsel-connectors call $(tamsel-connectors accounts | grep -o 'gmail-[0-9a-f]*')";
  computer.stage.play({
    claude: { turns: [[{ shell: `${command} GMAIL_FETCH_EMAILS | tr -d ' \\n'` }]] },
  });
  const visitor = await visit(await open.dashboard());
  await visitor.use(".rail [data-view=connectors]");
  await visitor.use('[aria-label="Connect Mail (stand-in)"]');
  await visitor.reads(".connectors-waiting", "Sign in to Mail");
  await allowAccount(open);
  await visitor.reads(ACCOUNT, "ada@mail.example");
  await visitor.use('[aria-label="Connect Calendar (stand-in)"]');
  await until(() => open.app.desktop.records.opened.length === 2, "the browser again");
  await allowAccount(open);
  await visitor.reads(ACCOUNT, "Calendar");

  const agents = await visitAgents(open);
  await agents.use("#agentConnectorsBtn");
  await agents.use('#agentConnectorsPop [role=switch][aria-label^="Mail"]');
  await agents.readsAll("#agentConnectorsBtn", ["1"]);
  await agents.press("Escape");
  await agents.press("Control+L");
  await agents.fill("Read my mail");
  await agents.reads(CONVERSATION, '{"result":{"messages":[]}}');
  await open.quit();

  const inMinutes = (minutes: number) => ({
    dateTime: new Date(Date.now() + minutes * 60_000).toISOString(),
  });
  const call = { id: "1", summary: "Plan the launch", hangoutLink: "https://meet.google.com/abc" };
  computer.cloud.apps.fill("ada@mail.example", [{ ...call, start: inMinutes(4), end: inMinutes(30) }]);
  const tomorrow = await computer.open();
  const back = await visit(await tomorrow.dashboard());
  await back.use(".rail [data-view=connectors]");
  await back.reads(ACCOUNT, "Connected");
  const { notifications } = tomorrow.app.desktop.records;
  await until(() => notifications.some(({ title }) => title === "Plan the launch"), "the reminder");
  assert.doesNotMatch(computer.log(), /\[connectors\]/);
});
