import { assert, person, test } from "../../../test/pages/harness.ts";
import { fakeTransport } from "./bridge.fixture.ts";
import { describeClick, reportClicks } from "./click-analytics.ts";

/** The element with the attribute `here` is the one clicked. */
function clicked(markup: string): Element {
  const page = document.implementation.createHTMLDocument();
  page.body.innerHTML = markup;
  return page.querySelector("[here]")!;
}

test("a click is told by the control it meant and the view around it", () => {
  const long = "x".repeat(100);
  const cases: [markup: string, control: string, element: string, context: string, interactive: boolean][] = [
    [`<button id="new-agent"><svg><path here /></svg></button>`, "new-agent", "button", "global", true],
    [`<button here></button>`, "button", "button", "global", true],
    [`<a here id="" data-tab="" data-action="open it" class="big"></a>`, "a:open_it", "a", "global", true],
    [`<li data-view="home" data-analytics-id="go"><b here></b></li>`, "li:go", "li", "global", true],
    [`<div role="tab" class="  tab is-on late" here></div>`, "div.tab.is-on", "div", "global", true],
    [`<p here id="Größe 2"></p>`, "Gr__e_2", "p", "global", false],
    [`<p here id="${long}"></p>`, long.slice(0, 64), "p", "global", false],
    [`<p here class="a${long}"></p>`, `p.a${long.slice(0, 61)}`, "p", "global", false],
    [
      `<main class="view" id="chats"><form><div role="dialog" id=""><p here></p></div></form></main>`,
      "p",
      "p",
      "chats",
      false,
    ],
    [`<form here id="sign-in"><input name="id" /></form>`, "sign-in", "form", "sign-in", false],
  ];
  for (const [markup, control, element, context, interactive] of cases) {
    assert.deepEqual(describeClick(clicked(markup)), { control, element, context, interactive }, markup);
  }
});

test("only a user's clicks are reported, also one that the page keeps to itself", async () => {
  const { transport, sent } = fakeTransport();
  reportClicks(transport, "dashboard");
  const button = Object.assign(document.createElement("button"), { id: "send", textContent: "Send" });
  document.body.append(button);
  window.addEventListener("click", (event) => event.stopImmediatePropagation(), {
    capture: true,
    once: true,
  });

  await person.click(button);
  button.click();

  const told = { control: "send", element: "button", context: "global", interactive: true };
  assert.deepEqual(sent, [["pageReports.click", { surface: "dashboard", ...told }]]);
});
