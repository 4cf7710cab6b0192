import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { one } from "../../../design/page.fixture.ts";
import { readNavigation } from "../../../shared/chat-navigation.ts";
import { bridge, openSettings, texts } from "../settings.fixture.ts";

const next = () => one("[data-records=next]");

async function record(): Promise<void> {
  next().scrollIntoView({ block: "center" });
  await person.click(next());
  await until(() => next().textContent === "Press a key or button...");
}

test("a recording goes on past what it refuses, keeps what it takes, and gives the menu its keys back", async () => {
  await openSettings("agents", {
    prepare: () => bridge.answer("setChatNavigationCapture", () => ({ unavailable: [] })),
  });
  await record();
  await person.click(next(), { button: "back" });
  assert.ok(
    texts("[role=alert]").includes("That binding is already used for Previous chat. Choose another."),
  );
  await picture("chat-navigation");
  await person.press("Control+K");
  assert.deepEqual([next().textContent, readNavigation().next?.kind], ["Ctrl + K", "key"]);

  await record();
  await person.press("Escape");
  assert.equal(next().textContent, "Ctrl + K");
  assert.deepEqual(bridge.calls("setChatNavigationCapture").flat(), [true, false, true, false]);
});
