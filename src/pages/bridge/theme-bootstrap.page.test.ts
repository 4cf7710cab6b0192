import { assert, test } from "../../../test/pages/harness.ts";
import { fakeTransport } from "./bridge.fixture.ts";
import { followAppTheme, followTone } from "./theme-bootstrap.ts";

function dressed(
  startArguments: string[],
  { answers = {}, page = document.implementation.createHTMLDocument() } = {},
) {
  const { transport, push } = fakeTransport({ startArguments, answers });
  followTone(transport, page);
  followAppTheme(transport, page);
  return { page, push, look: () => lookOf(page) };
}

function lookOf(page: Document) {
  return [
    page.documentElement.getAttribute("data-theme"),
    page.documentElement.getAttribute("data-agent-theme"),
  ];
}

/** Resolves when the page has received the answers that were already given. */
const answered = () => new Promise((resolve) => setTimeout(resolve));

test("a page starts in the look of its start arguments", () => {
  const cases: [startArguments: string[], tone: string, theme: string | null][] = [
    [["--zp-theme=light", "--zp-agent-theme=light"], "light", "light"],
    [["--zp-theme=dark", "--zp-agent-theme=ubuntu", "--zp-agent-theme=green"], "dark", "ubuntu"],
    [["--zp-theme=Light", "--zp-agent-theme="], "dark", "tamsel"],
    [["--zp-theme=", "--zp-agent-theme=Ubuntu-2"], "dark", null],
    [[], "dark", "tamsel"],
  ];
  for (const [startArguments, ...look] of cases) {
    assert.deepEqual(dressed(startArguments).look(), look, startArguments.join(" "));
  }
});

test("a page follows the theme while it is open", () => {
  const { push, look } = dressed([]);
  push("pageReports.toneChanged", "light");
  push("pageReports.appThemeChanged", "light");
  assert.deepEqual(look(), ["light", "light"]);

  push("pageReports.toneChanged", "dark");
  push("pageReports.appThemeChanged", "green2");
  assert.deepEqual(look(), ["dark", "light"]);
});

test("a page that is reloaded after a change takes the theme now in force", async () => {
  const { look } = dressed(["--zp-theme=dark", "--zp-agent-theme=green"], {
    answers: { "pageReports.appTheme": "light" },
  });
  await answered();
  assert.deepEqual(look(), ["light", "light"]);
});

test("a page that has no element yet is dressed before it can be painted", async () => {
  const page = document.implementation.createHTMLDocument();
  const root = page.documentElement;
  root.remove();
  const { push } = dressed(["--zp-theme=dark", "--zp-agent-theme=green"], { page });
  push("pageReports.toneChanged", "light");

  page.append(root);
  // A microtask later, so before the browser can draw anything.
  await Promise.resolve();
  assert.deepEqual(lookOf(page), ["light", "green"]);
});
