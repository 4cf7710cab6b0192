/** The app's own commands in the hands of an agent that only reads. */
import assert from "node:assert/strict";
import { browserBeside } from "../../../src/main/agent-browser/agent-browser.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { serveSite } from "../../site.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part } from "../model-server.ts";

const OPENER = "#!/bin/sh\ntouch started\n";

export const CASES: Record<string, RealCase> = {
  async "in Planner the app's commands show a page, and write and start nothing"(open) {
    const site = await serveSite({
      "/": `<title>Shop</title><form action="/sent"><button>Order</button></form>`,
      "/prices": "<title>Prices</title><button>Order</button>",
    });
    const lines = [
      `tamsel-browser goto ${site.url("/")}`,
      "tamsel-browser screenshot notes.txt",
      "tamsel-browser screenshot new.jpg",
      "tamsel-browser screenshot",
      "tamsel-browser click button",
      "tamsel-open deploy.desktop",
      "tamsel-open --as-open -n deploy.desktop",
    ];
    const tool = (step: object): Part[] => [
      { tool: "mcp__tamsel_browser__browser", input: { steps: [step] } },
    ];
    const pc = await open({
      chat: { mode: "planner" },
      files: { "notes.txt": "Mine", "deploy.desktop": "[Desktop Entry]", "../home/bin/xdg-open": OPENER },
      script: {
        "Look at the shop": [
          ...lines.map((run) => [{ run }]),
          tool({ action: "goto", url: site.url("/prices") }),
          tool({ action: "click", selector: "button" }),
          [{ say: "A plan." }],
        ],
      },
    });
    const close = await browserBeside(pc.app());
    try {
      given(await pc.send("Look at the shop"));
    } finally {
      site.close();
      await close();
    }
    const heard = conversationOf(pc.model.received("Look at the shop").at(-1)).slice(-4000);
    assert.match(
      heard,
      /Page: .{0,3}Shop.*Screenshot saved to \S+page\.jpg.*REFUSED\..*What works: goto.*Page: .{0,3}Prices.*REFUSED\./s,
    );
    assert.deepEqual(["notes.txt", "new.jpg", "started"].map(pc.file), ["Mine", null, null]);
    assert.deepEqual(site.asked, ["/", "/prices"]);
  },
};
