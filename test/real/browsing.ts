/** What an agent does on web pages, through the MCP server. `tool` is the CLI's own name for that. */
import assert from "node:assert/strict";
import { browserBeside } from "../../src/main/agent-browser/agent-browser.fixture.ts";
import { given } from "../../src/main/turns/agents.fixture.ts";
import { type Site, serveSite } from "../site.ts";
import type { RealCase } from "./computer.ts";
import { conversationOf, type Part, type Received } from "./model-server.ts";

const FORM = `<title>Form</title><form action="/sent"><label>Name <input name="name"></label><button>Send</button></form>`;
const HEADER = `<header style="position: sticky; top: 0; height: 120px; background: #ddd">Harbour inn</header>`;
const BOOKING = `<title>Booking</title>${HEADER}<form action="/booked">
  ${Array.from({ length: 60 }, (_, index) => `<p><label>Wish ${index + 1} <input></label></p>`).join("")}
  <label>Arrival <input type="date" name="arrival"></label><p><button>Book</button></p></form>`;
const ARTICLE = `<title>The wreck</title>${HEADER}
  ${`<p>${"The sea was calm that day, and nobody spoke. ".repeat(12)}</p>`.repeat(80)}
  <p>${"Then the wind rose. ".repeat(12)}The bell was found in <b>nine</b> fathoms of water.</p>`;

/**
 * Makes a call of the browser tool. Each `ref` in its steps is an element's name, and is replaced by the ref
 * that the agent has last read for it.
 */
export const stepsOn =
  (tool: string) =>
  (...steps: { action: string; ref?: string; [field: string]: unknown }[]) =>
  (request: Received): Part[] => {
    const heard = conversationOf(request);
    const refOf = (name: string) =>
      [...heard.matchAll(new RegExp(`${name}\\S* \\[ref=(\\w+)`, "g"))].at(-1)?.[1];
    const found = steps.map(({ ref, ...step }) => ({ ...step, ...(ref && { ref: refOf(ref) }) }));
    return [{ tool, input: { steps: found } }];
  };

/** Makes one call after the other. Returns the end of what the model heard, which says why a step failed. */
async function browse(
  open: Parameters<RealCase>[0],
  tool: string,
  site: Site,
  calls: object[],
): Promise<string> {
  const cue = "Look at the pages";
  const parts = calls.map((input): Part[] => [{ tool, input }]);
  const pc = await open({
    script: {
      [cue]: [
        // The MCP servers of a new thread may still be starting during its first step.
        [{ run: "until [ -e server-started ]; do sleep 0.1; done; sleep 1" }],
        ...parts,
        [{ say: "Done." }],
      ],
    },
  });
  const close = await browserBeside(pc.app());
  try {
    given(await pc.send(cue));
  } finally {
    site.close();
    await close();
  }
  return conversationOf(pc.model.received(cue).at(-1)).slice(-4000);
}

export const fillsInForm =
  (tool: string): RealCase =>
  async (open) => {
    const site = await serveSite({ "/form": FORM, "/sent": "<h1>Thank you</h1>" });
    const heard = await browse(open, tool, site, [
      {
        steps: [
          { action: "goto", url: site.url("/form") },
          { action: "fill", selector: "input", name: "Name", text: "Ada" },
          { action: "click", selector: "button", name: "Send" },
        ],
      },
    ]);
    assert.match(heard, /click .*: ok .*Page: .* at \S+\/sent\?name=Ada.*heading \\?"Thank you/s);
    assert.deepEqual(site.asked, ["/form", "/sent"]);
  };

export const booksAndReads =
  (tool: string): RealCase =>
  async (open) => {
    const site = await serveSite({ "/booking": BOOKING, "/booked": "Until soon", "/article": ARTICLE });
    const heard = await browse(open, tool, site, [
      {
        steps: [
          { action: "goto", url: site.url("/booking") },
          { action: "fill", selector: "input", name: "Arrival", text: "2026-03-14" },
          { action: "click", selector: "button", name: "Book" },
        ],
      },
      {
        steps: [
          { action: "goto", url: site.url("/article") },
          { action: "find", text: "the bell was found" },
        ],
        observe: "none",
      },
    ]);
    assert.match(heard, /\/booked\?arrival=2026-03-14.*The bell was found in nine fathoms of water\./s);
  };

/**
 * The chat is at Ask. Its pages belong to two sites, since for a browser "localhost" and "127.0.0.1" differ.
 */
export const asksOnceForEachSite =
  (tool: string): RealCase =>
  async (open) => {
    const away = `document.links[0].href = location.origin.replace("localhost", "127.0.0.1") + "/shop"`;
    const site = await serveSite({
      "/form": FORM,
      "/sent": `<form action="/again"><button>Again</button></form>`,
      "/again": `<a href="/">Shop</a><script>${away}</script>`,
      "/shop": `<form action="/ordered"><button>Order</button></form>`,
    });
    const call = stepsOn(tool);
    const press = (name: string) => ({ action: "click", ref: name });
    const order = { action: "click", selector: "button" };
    const pc = await open({
      chat: { approvalLevel: "ask" },
      script: {
        "Fill it in": [
          [{ run: "until [ -e server-started ]; do sleep 0.1; done; sleep 1" }],
          call({ action: "goto", url: site.url("/form") }),
          call({ action: "fill", ref: "Name", text: "Ada" }, press("Send")),
          call(press("Again")),
          call(press("Shop"), order),
          call(order),
          [{ say: "Done." }],
        ],
      },
    });
    const close = await browserBeside(pc.app());
    try {
      const turn = pc.send("Fill it in");
      const cards = await pc.answerAll(turn, () => "session");
      given(await turn);
      const [here, there] = ["localhost", "127.0.0.1"].map((host) => new URL(site.url("/", host)).host);
      assert.deepEqual(
        cards
          .filter(({ kind }) => kind !== "command")
          .map(({ detail, sessionRule }) => [detail, sessionRule]),
        [
          [`goto ${site.url("/form")}`, `looking at pages of ${here}`],
          [`On ${here}: fill textbox "Name" Ada\nclick button "Send"`, `clicking and typing on ${here}`],
          [`On ${there}: click button`, `clicking and typing on ${there}`],
        ],
      );
      assert.deepEqual(site.asked, ["/form", "/sent", "/again", "/shop", "/ordered"]);
    } finally {
      site.close();
      await close();
    }
  };
