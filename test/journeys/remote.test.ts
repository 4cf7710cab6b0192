import assert from "node:assert/strict";
import { test } from "node:test";
import { newComputer, OWNER, openApp } from "../app.ts";
import { openPhone } from "../phone.ts";
import { CONVERSATION, makeProject, newChat, visitAgents } from "./visitor.ts";

test("a project is shared from the window, worked in from another browser, and out of reach once sharing stops", async (t) => {
  const computer = await newComputer(t);
  computer.cloud.features.set(OWNER.email, { remoteAccess: true });
  const open = await computer.open();
  computer.stage.play({ claude: { turns: [[{ say: "The cart is full." }]] } });
  const visitor = await visitAgents(open);
  const repoPath = await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await visitor.use("#agentRemoteBtn:not([hidden])");
  await visitor.reads(".remote-state", "Sharing shop");
  const link = String(await visitor.page.run("zpRemote.pairing().then(({ url }) => url)"));

  const phone = await openPhone(t, link);
  await phone.tap("Untitled", ".phone-chat");
  await phone.tap("Message your agent", "textarea");
  await phone.type("Fill the cart");
  await phone.tap("Send message");
  await phone.sees("The cart is full.");
  await visitor.reads(CONVERSATION, "The cart is full.");
  await phone.tap("▾", ".phone-model");
  await phone.run(`document.querySelector("option[value=planner]").selected = true`);
  await phone.tap("Save settings");
  await visitor.reads("#agentModeBtn", "Planner");

  const rules = ["Never push to main"];
  await visitor.page.run(`zpAgent.writeMemory(${JSON.stringify({ repoPath, updates: { rules } })})`);
  await phone.tap("Back to agents");
  await phone.tap("New agent");
  await phone.tap("Create agent");
  await phone.sees("What should this agent work on?");
  await phone.tap("Message your agent", "textarea");
  await phone.type("Ship the cart");
  await phone.tap("Send message");
  await phone.sees("You said: Ship the cart");
  const told = computer.stage.calls("claude").flatMap(({ input }) => input);
  assert.match(told.find((line) => line.includes("Ship the cart")) ?? "", /Never push to main/);

  await visitor.reads(".remote-state", "1 browser connected");
  await visitor.choose("Stop sharing");
  await visitor.reads(".remote-state", "Not sharing");
  await phone.sees("Remote session ended.");
});

test("a developer's prototype window opens on the agents without a sign-in, and ends the app with it", async (t) => {
  const open = await openApp(t, { signedIn: false, env: { ZP_REMOTE_PROTOTYPE: "1" } });
  await visitAgents(open);
  open.app.mainWindow.window()!.close();
  assert.equal(await open.ended, 0);
});
