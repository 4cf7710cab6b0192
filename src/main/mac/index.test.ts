import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { before, type TestContext, test } from "node:test";
import { BUILD } from "../../../scripts/build.ts";
import type { PlayedItem } from "../../../stand-ins/backend/played-window.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { provideBuild } from "../../../test/build.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { Display, Os } from "../../platform/desktop.ts";
import { hostedBackend } from "../backend/backend.fixture.ts";
import { type HostChanges, hostIn } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { createTools } from "../tools/index.ts";
import { agentsFor, onDisk } from "../turns/agents.fixture.ts";
import { createMac, type MacNeeds } from "./index.ts";

const bounds = { x: 0, y: 0, width: 800, height: 600 };
const DISPLAY: Display = { id: 1, bounds, workArea: bounds, scaleFactor: 1 };

before(provideBuild);

function macOn(t: TestContext, os: Os, needs: Partial<MacNeeds> = {}, changes: HostChanges = {}) {
  const folder = scratchFolder(t);
  const host = hostIn(folder, {
    os,
    desktop: {
      app: { execPath: process.execPath, resourcesPath: BUILD },
      screen: { all: () => [DISPLAY], primary: () => DISPLAY, cursor: async () => null },
      shortcuts: { register: async () => true, unregister() {}, areGlobal: async () => false },
      permissions: { mediaAccess: () => "granted" },
    },
    ...changes,
  });
  mkdirSync(host.dataDir, { recursive: true });
  const mac = createMac(host, {
    backend: { backendRequest: async () => ({ status: 0 }) },
    notifications: { showCard: () => ({ close() {} }) },
    attachments: { newDrop: async (name) => join(folder, name) },
    openPrivacySettings: async () => true,
    consent: { isGiven: () => true, give() {} },
    ...needs,
  });
  t.after(() => mac.quitSteps?.stopIntake?.["Mac control"]?.());
  return { host, mac };
}

test("an agent fills in another app's window, and leaves the last step to the user", async (t) => {
  const standIn = hostedBackend(t);
  const items: PlayedItem[] = [
    { kind: "field", name: "To" },
    { kind: "button", name: "Send" },
  ];
  standIn.play({ mac: { app: "Mail", title: "New message", items } });
  await standIn.start();
  const { host, mac } = macOn(t, "darwin", { backend: standIn.backend });
  const tools = createTools(host, { commands: mac.commands });
  await tools.startSteps?.serve?.sockets?.();
  t.after(() => tools.quitSteps?.stopIntake?.sockets?.());
  const stage = openStage();
  t.after(() => stage.close());
  const env = { ...process.env, ...stage.env };
  const app = agentsFor(t, { env, participants: [tools.participant, mac.participant] });
  const lines = ["read", "press 1", "type Zoë Ray", "find ray", "press 2"];
  stage.play({ claude: { turns: [lines.map((line) => ({ shell: `tamsel-mac ${line}; echo $?` }))] } });
  const chat = await app.newChat();

  await app.zp.chatSend({ ...chat, text: "Write to Zoë" });

  const [, read, , typed, found, sent] = onDisk(chat).messages.map(({ text }) => text);
  assert.match(read!, /^Mail\.\n== Window: New message ==\n\[1\] field "To"\n\[2\] button "Send"\n/);
  assert.match(typed!, /\n0$/);
  assert.match(found!, /\n\[1\] field "To" = "Zoë Ray"\n/);
  assert.match(sent!, /^This step sends, buys or deletes something \(press Send\).*\n1$/);
});

test("a chat that the user stops loses the Mac until its next message, which a report is not", async (t) => {
  const ended: string[] = [];
  const { mac } = macOn(t, "darwin", {
    backend: { backendRequest: async () => ({ status: 200, data: { ok: true, lines: [] } }) },
    notifications: { showCard: () => ({ close: (reason = "") => void ended.push(reason) }) },
  });
  const app = agentsFor(t, { participants: [mac.participant] });
  const chat = await app.newChat();
  const run = async (command: string) => {
    const request = { command, args: { app: "Mail" } };
    return ((await mac.commands[0]!.socket!.answer(request, chat)) as { ok: boolean }).ok;
  };

  assert.equal(await run("open"), true);
  await app.zp.chatStop(chat);
  assert.deepEqual([ended, await run("read")], [["answered"], false]);
  await app.turns.send({ ...chat, text: "Built", origin: "job" }, "background_continuation");
  assert.equal(await run("read"), false);
  await app.turns.send({ ...chat, text: "Nightly" }, "schedule");
  assert.equal(await run("read"), true);
});

test("off a Mac no agent gets the command, and Wren is told why it can't see or act", async (t) => {
  const { mac } = macOn(t, "linux");
  assert.deepEqual(mac.commands, []);
  const { request } = callsFrom("dashboard", (registry) => mac.operations?.(registry));
  const error = "Seeing the screen and using other apps works only on a Mac.";
  for (const name of ["screen.ask", "screen.allow", "screen.look", "control.step"])
    assert.deepEqual(await request(`zpVoice.${name}`, { step: "read" }), { ok: false, error }, name);
});
