import assert from "node:assert/strict";
import { test } from "node:test";
import { type Route, serveSite } from "../../../test/site.ts";
import { until } from "../../../test/until.ts";
import { given } from "../turns/agents.fixture.ts";
import { standInChat } from "../turns/stand-in-chat.fixture.ts";
import { browserBeside } from "./agent-browser.fixture.ts";

test("from the shell too, a yes for a site fills in its forms, and presses nothing where they lead", async (t) => {
  // A browser takes each name of this computer for a site of its own.
  const toShop: Route = (response) =>
    response.writeHead(302, { location: site.url("/shop", "127.0.0.1") }).end();
  const site = await serveSite({
    "/form": `<input><button onclick="say(document.querySelector('input').value)">Send</button><a href="/leave">Shop</a>`,
    "/leave": toShop,
    "/shop": `<button onclick="say('ordered')">Order</button>`,
  });
  const lines = [
    `tamsel-browser goto ${site.url("/leave")} && tamsel-browser click button`,
    `tamsel-browser goto ${site.url("/form")}`,
    "tamsel-browser fill input Ada && tamsel-browser click button",
    "tamsel-browser fill input Ben && tamsel-browser click button | head -3",
    "tamsel-browser click a && tamsel-browser click button",
    "tamsel-browser click button",
  ];
  // The stand-in asks about a command without running it.
  const turns = [lines.flatMap((line) => [{ run: line }, { shell: line }])];
  const pc = await standInChat(t, "opencode", { turns }, { approvalLevel: "ask" });
  const close = await browserBeside(pc.app());
  t.after(close);
  t.after(site.close);

  const turn = pc.send("Fill it in");
  const cards = [await pc.decide("session"), await pc.decide("session")];
  given(await turn);
  // `say` in a page is a request, which may arrive after the turn's end.
  await until(() => site.said.length > 2);
  const [here, there] = ["localhost", "127.0.0.1"].map((name) => new URL(site.url("/", name)).host);
  assert.deepEqual(
    cards.map(({ sessionRule }) => sessionRule),
    [`looking at pages of ${here}, clicking and typing on ${here}`, `clicking and typing on ${there}`],
  );
  assert.deepEqual(site.said, ["Ada", "Ben", "ordered"]);
});
