import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { openApp } from "../app.ts";
import { lacksDisplay, type OwnDisplay, openOwnDisplay } from "../own-display.ts";
import { row, serveSite } from "../site.ts";
import { until } from "../until.ts";
import { webPageOf } from "./previewing.ts";
import { AT_REST, CONVERSATION, newChat, visitAgents } from "./visitor.ts";

const FORM = `<title>Form</title><body style="background: red">
  <input class="row" aria-label="Name"><button class="row" onclick="say(fields[0].value); location = '/thanks'">Send</button>
  <script>const fields = document.querySelectorAll("input")</script>`;
const STRIP = ".agent-strip";

test(
  "an agent fills in a form while the user watches, and stops when the user takes over",
  {
    skip: process.platform === "win32",
  },
  (t) => fillInTogether(t),
);

test("the same in a page that lies in the window", { skip: lacksDisplay() }, async (t) =>
  fillInTogether(t, await openOwnDisplay()),
);

async function fillInTogether(t: TestContext, display?: OwnDisplay): Promise<void> {
  const site = await serveSite({
    "/form": FORM,
    "/thanks": `<title>Thanks</title><body style="background: lime"><h1>Thank you</h1>`,
  });
  t.after(site.close);
  const open = await openApp(t, { env: display?.env });
  // The display closes after the app.
  t.after(() => display?.close());
  const visitor = await visitAgents(open);
  await newChat(visitor);
  const type = (line: string) => ({ shell: `tamsel-browser ${line}` });
  open.computer.stage.play({
    claude: {
      turns: [
        [type(`goto ${site.url("/form")}`), { until: "watched" }, type("fill input Ada")],
        [type("click button --name Send")],
        [type("reload")],
      ],
    },
  });

  await visitor.fill("Fill it in");
  await visitor.reads(CONVERSATION, "opened a new tab");
  // The column stays closed until the user wants to see the page.
  await visitor.use("#agentCrumbBrowser.has-agent-tab");
  const page = webPageOf(visitor, display);
  await page.shows("100");
  await visitor.reads(STRIP, "Claude opened this tab");
  open.computer.stage.release("watched");
  await visitor.reads(CONVERSATION, 'value="Ada"');
  // A message that is sent sooner would join the turn, and get none of its own.
  await visitor.sees(AT_REST);

  await visitor.page.run("document.querySelector('#agentComposerInput').focus()");
  await visitor.fill("Send it");
  await page.shows("010");
  // What the page says reaches the site beside the request for the next page, and may come after it.
  await until(() => site.said.length > 0);
  assert.deepEqual(site.said, ["Ada"]);
  await visitor.reads(CONVERSATION, "Thank you");
  await visitor.sees(AT_REST);

  await page.click(row(3));
  await visitor.reads(STRIP, "You have this tab.");
  // The message hands the tab back, and a press on the strip takes it again.
  await visitor.page.run("document.querySelector('#agentComposerInput').focus()");
  await visitor.fill("Look again");
  await visitor.reads(STRIP, "Claude opened this tab");
  await visitor.reads(CONVERSATION, "reload: ok");
  await visitor.use(`${STRIP} button`);
  await visitor.reads(STRIP, "You have this tab.");
}
