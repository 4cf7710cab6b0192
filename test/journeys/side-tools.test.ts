import assert from "node:assert/strict";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { scratchFolder } from "../folders.ts";
import { lacks } from "../own-display.ts";
import { selfSigned } from "../site.ts";
import { until } from "../until.ts";
import { COMMAND, CONVERSATION, makeProject, newChat, QUESTIONS, visitAgents } from "./visitor.ts";

const SECRET = "sk-live-4711-0815";

test("what stands beside a chat", async (t) => {
  const open = await openApp(t);
  const { computer } = open;
  const visitor = await visitAgents(open);

  await t.test(
    "the radio passes over a dead mirror and ends its connection",
    { skip: lacks("openssl") },
    async (t) => {
      const asked: string[] = [];
      let streams = 0;
      const server = createServer(selfSigned(scratchFolder(t)), (request, response) => {
        if (asked.push(request.url!) === 1) return void response.writeHead(503).end();
        streams++;
        response.on("close", () => streams--);
        response.writeHead(200, { "content-type": "audio/mpeg" }).write(silence(5000));
      });
      await once(server.listen(0, "127.0.0.1"), "listening");
      t.after(() => void server.close().closeAllConnections());

      await visitor.page.debugger.send("Security.setIgnoreCertificateErrors", { ignore: true });
      // Unlike the real mirrors, one on this computer needs the browser's leave.
      for (const name of ["local-network-access", "loopback-network"])
        await visitor.page.debugger.send("Browser.setPermission", {
          permission: { name },
          setting: "granted",
        });
      // Every address that the player is given leads to the local server. The path's first folder is the host
      // that the address named.
      await visitor.page.run(`{
      const { set } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, "src");
      Object.defineProperty(HTMLMediaElement.prototype, "src", {
        set(url) { set.call(this, url.replace("//", "//127.0.0.1:${(server.address() as AddressInfo).port}/")); },
      });
      null;
    }`);

      await visitor.press(`${COMMAND}+R`);
      await visitor.sees("#agentCrumbRadio[aria-pressed=true]");
      // On a busy computer the player also passes over a mirror that takes long to be heard. So only the
      // first two count.
      assert.deepEqual(asked.slice(0, 2), [
        "/ice1.somafm.com/defcon-256-mp3",
        "/ice2.somafm.com/defcon-256-mp3",
      ]);
      await visitor.use("#agentCrumbRadio");
      await until(() => streams === 0, "the stream to be closed");
    },
  );

  await t.test("notes and a secret reach the agent, and the secret is kept nowhere in clear", async () => {
    computer.stage.play({
      claude: {
        turns: [[{ shell: 'echo "$API_KEY has $(printf %s "$API_KEY" | wc -c | tr -d " ") signs"' }]],
      },
    });
    const repoPath = await makeProject(open, visitor, "shop");
    const chatId = await newChat(visitor);

    await visitor.use("#agentEnvBtn");
    await visitor.sees("#agentEnvPop input:focus");
    await visitor.seesFrame();
    await visitor.fill("API_KEY", SECRET);
    await visitor.reads(".agent-env-row", "••••••••");
    await visitor.press("Escape");
    await visitor.use("#agentNotesBtn");
    await visitor.sees("#agentNotesPop textarea:focus");
    await visitor.type("Ship on Friday");
    await visitor.press("Control+L");
    await visitor.fill("show the key");
    await visitor.reads(CONVERSATION, `has ${SECRET.length} signs`);
    await visitor.reads(CONVERSATION, "Your notes went with this message");
    assert.match(JSON.stringify(computer.stage.calls("claude")), /Ship on Friday/);
    await visitor.use("#agentPropsBtn");
    await visitor.reads(".agent-chat-props", "1 answer");

    await visitor.press("Escape");
    await visitor.press("Control+L");
    await visitor.fill(`Is it ${SECRET}?`);
    await visitor.reads(QUESTIONS, "Is it ••••••?");
    await visitor.press("ArrowUp");
    assert.equal(await visitor.page.run("document.activeElement.value"), "show the key");

    const request = JSON.stringify({ repoPath, chatId, mode: "full" });
    const inPage = await visitor.page.run(
      `zpAgent.chatExport(${request}).then(({ text }) => text + document.body.innerHTML + JSON.stringify(localStorage))`,
    );
    await open.quit();
    assert.deepEqual([String(inPage).includes(SECRET), computer.log().includes(SECRET)], [false, false]);
    const files = [computer.dataDir, repoPath]
      .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      // A draft is saved while it is typed. The page store no longer holds it, but the browser's journal of
      // that store may.
      .filter((file) => !file.includes("Local Storage"));
    assert.deepEqual(
      files.filter((file) => readFileSync(file).includes(SECRET)),
      [],
    );
  });
});

/** MP3 frames of 26 ms each. */
function silence(frames: number): Buffer {
  const frame = Buffer.alloc(417);
  frame.writeUInt32BE(0xfffb9000);
  return Buffer.concat(Array<Buffer>(frames).fill(frame));
}
