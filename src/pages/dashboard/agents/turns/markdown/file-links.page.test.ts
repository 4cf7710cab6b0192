import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { exchange } from "../../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { all, ask, atRest, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { redraw } from "../../model/redraw.ts";

test("only names whose file is found become links, each is asked for once, and a click opens the found file", async () => {
  const chatId = await openWith([]);
  const there = ["cart.js", "src/tax.ts", "docs/a.md", "plot.png"];
  bridge.answer("resolvePath", ({ path }) =>
    there.includes(path) ? { ok: true, path: `/found/${path}`, isDirectory: false } : { ok: false },
  );
  const turn = await ask(chatId);
  turn.stream("See cart.js");
  await until(() => texts("[data-file]").length);
  const rest = "on, `src/tax.ts:12`, `gone.ts` and plot.png in /tmp/out.\n\n```\ndocs/a.md\n```";
  turn.stream(rest);
  await atRest();
  const linked = ["src/tax.ts:12", "plot.png", "docs/a.md"];
  assert.deepEqual(texts("[data-file]"), linked);
  turn.end(`See cart.js${rest}`);
  await atRest();

  const asked = bridge.calls("resolvePath").length;
  redraw.chat(chatId);
  redraw.now();
  assert.deepEqual([texts("[data-file]"), bridge.calls("resolvePath").length], [linked, asked]);
  assert.deepEqual(bridge.calls("resolvePath").at(-1)![0].dirs, ["/tmp/out"]);
  await assertAccessible("links to files");
  await person.click(all("[data-file]")[0]!);
  await until(() => bridge.calls("resolvePath").at(-1)![0].path === "/found/src/tax.ts");
});

test("sources fold into one line that stays unfolded, and a web source can be shown as a QR code", async () => {
  const list = [..."abcde"].map((name) => `- https://${name}.org`).join("\n");
  const chatId = await openWith(exchange("Who says?", `They do.\n\nSources:\n${list}`));
  const shown = () => texts(".agent-sources > :not([hidden])");
  assert.deepEqual(shown(), ["Sources", "a.org", "b.org", "+3 more"]);
  await person.click(all(".agent-sources-more")[0]!);
  redraw.chat(chatId);
  await frame();
  assert.deepEqual(shown().slice(5), ["e.org", "Show less"]);

  bridge.answer("linkQr", (url) => ({ ok: true, url, qr: "data:," }));
  await person.click(all(".agent-src")[1]!, { button: "right" });
  await person.click(
    [...document.querySelectorAll("[role=menuitem]")].find((item) => item.textContent.includes("QR"))!,
  );
  await until(() => document.querySelector(".agent-link-qr")?.textContent === "https://b.org/");
});
