import assert from "node:assert/strict";
import { test } from "node:test";
import { openPhone } from "../../../test/phone.ts";
import { until } from "../../../test/until.ts";
import { untilStopped } from "../turns/agents.fixture.ts";
import { openRemote } from "./remote.fixture.ts";

test("on a phone, a user pairs, reads, watches a long answer to its end, starts an agent, writes and stops", async (t) => {
  const { app, start } = await openRemote(t);
  const chat = await app.newChat({ agentName: "Cart" });
  await app.zp.chatSend({ ...chat, text: "Why is the cart empty?" });
  const { url = "" } = await start();
  const phone = await openPhone(t, url);

  await phone.sees("Cart", ".phone-chat");
  assert.equal(await phone.run("location.href + history.length"), `${new URL(url).origin}/2`);
  await phone.picture("phone-list");
  assert.deepEqual(await phone.barriers(), []);
  await phone.tap("Cart");
  await phone.sees("Why is the cart empty?");
  await phone.sees("Done.");
  await phone.picture("phone-chat");
  assert.deepEqual(await phone.barriers(), []);

  const answer = Array.from({ length: 3000 }, (_, at) => `${at} `.padStart(10, "-")).join("");
  let rest = answer;
  app.engine.next.push(async (agent) => {
    agent.tell({ kind: "tool", name: "Read", detail: "cart.ts" } as never);
    for (; rest; rest = rest.slice(5000)) {
      agent.tell({ kind: "delta", channel: "text", text: rest.slice(0, 5000) });
      const newest = rest.slice(0, 5000).slice(-100);
      await phone.sees(newest, ".phone-live");
    }
    await phone.picture("phone-streaming");
    assert.equal(
      await phone.run("document.querySelector('.phone-live > .phone-message__text').textContent"),
      answer,
    );
    agent.tell({ kind: "text", text: answer });
    return undefined;
  });
  await phone.tap("Message your agent", "textarea");
  await phone.type("Count, please");
  await phone.tap("Send message");
  await until(async () => (await phone.run("document.querySelector('.phone-live')")) === null && !rest);
  const read = await phone.run("[...document.querySelectorAll('.phone-message__text')].at(-1).textContent");
  assert.equal(read, answer);
  await phone.picture("phone-answer");

  await phone.tap("Back to agents");
  await phone.tap("New agent");
  await phone.sees("Peer reviewer");
  await phone.picture("phone-settings");
  assert.deepEqual(await phone.barriers(), []);
  await phone.tap("Create agent");
  await phone.sees("What should this agent work on?");
  app.engine.next.push(untilStopped);
  await phone.tap("Message your agent", "textarea");
  await phone.type("Wait for me");
  await phone.tap("Send message");
  await phone.tap("Stop");
  await phone.sees("Ready", ".phone-run-state");
  assert.equal(await phone.run("document.querySelector('.phone-composer .phone-error').textContent"), "");
  await phone.picture("phone-stopped");
  await phone.tap("Switch to light theme");
  await phone.picture("phone-light");
  assert.deepEqual(await phone.barriers(), []);
  await phone.resize(1280, 800);
  await phone.picture("phone-page-wide");
  assert.deepEqual(phone.faults, []);
});

test("a phone that loses its connection keeps what was written, and sends it once", async (t) => {
  const { app, start, ask } = await openRemote(t);
  await app.newChat({ agentName: "Cart" });
  const { url = "" } = await start();
  const phone = await openPhone(t, url);
  await phone.tap("Cart");
  await phone.tap("Message your agent", "textarea");
  await phone.type("Look again");

  // The command arrives, and its answer doesn't.
  await phone.run(`{
    const ask = window.fetch;
    window.fetch = async (path, options) => {
      const answer = await ask(path, options);
      if (path !== "/api/command") return answer;
      window.fetch = ask;
      throw new TypeError("lost");
    };
  }`);
  await phone.tap("Send message");
  await phone.sees("Look again", ".phone-message--own");
  await until(() => phone.run("document.querySelector('textarea').value === ''"));
  await phone.sees("Done.", ".phone-message");
  assert.equal(app.engine.agents.length, 1);

  await phone.run("window.ask = fetch; window.fetch = async () => { throw new TypeError('offline'); }; 0");
  await phone.sees("Connection interrupted");
  await phone.tap("Message your agent", "textarea");
  await phone.type("A thought");
  await phone.run("window.fetch = ask; 0");
  await until(() => phone.run("document.querySelector('.phone-notice').textContent === ''"));
  await phone.run("location.reload()");
  await phone.tap("Cart");
  await until(() => phone.run("document.querySelector('textarea').value === 'A thought'"));

  await ask("stop");
  await phone.sees("Remote session ended. Open a new link from your computer.");
  await phone.picture("phone-ended");
  const { url: another = "" } = await start();
  await phone.open(another);
  await phone.sees("Cart", ".phone-chat");
  await phone.open(another);
  await phone.sees("This link expired or was already used");
  await phone.picture("phone-refused");
});
