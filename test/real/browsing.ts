import assert from "node:assert/strict";
import { browserBeside } from "../../src/main/agent-browser/agent-browser.fixture.ts";
import { given } from "../../src/main/turns/agents.fixture.ts";
import { serveSite } from "../site.ts";
import type { RealCase } from "./computer.ts";
import { conversationOf, type Part } from "./model-server.ts";

const FORM = `<title>Form</title><form action="/sent"><label>Name <input name="name"></label><button>Send</button></form>`;

/** Fills in a form on a site of this computer, through the MCP server. `tool` is the CLI's own name for it. */
export const fillsInForm =
  (tool: string): RealCase =>
  async (open) => {
    const site = await serveSite({ "/form": FORM, "/sent": "<h1>Thank you</h1>" });
    const steps = [
      { action: "goto", url: site.url("/form") },
      { action: "fill", selector: "input", name: "Name", text: "Ada" },
      { action: "click", selector: "button", name: "Send" },
    ];
    const browse: Part = { tool, input: { steps } };
    const pc = await open({
      script: {
        "Fill in the form": [
          // The servers of a new thread may start while its first step runs.
          [{ run: "until [ -e server-started ]; do sleep 0.1; done; sleep 1" }],
          [browse],
          [{ say: "Sent." }],
        ],
      },
    });
    const close = await browserBeside(pc.app());
    try {
      given(await pc.send("Fill in the form"));
    } finally {
      site.close();
      await close();
    }
    // Its end is what the browser answered, which says why a step failed.
    const heard = conversationOf(pc.model.received("Fill in the form").at(-1)).slice(-2000);
    assert.match(heard, /click .*: ok .*Page: .* at \S+\/sent\?name=Ada.*heading \\?"Thank you/s);
    assert.deepEqual(site.asked, ["/form", "/sent"]);
  };
