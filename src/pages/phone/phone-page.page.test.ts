import { assert, frame, seenText, test, until } from "../../../test/pages/harness.ts";
import { openPhonePage } from "./phone-page.ts";

const seen = () => seenText(document.body);

test("a link that was used already is refused for good, though the browser's old session still answers", async () => {
  const state = { ok: true, device: "Desk", chats: [], places: [], activePlace: "" };
  const readings: ((response: Response) => void)[] = [];
  window.fetch = async (path) =>
    path === "/api/pair"
      ? Response.json({ error: "This link was already used." }, { status: 401 })
      : new Promise((resolve) => readings.push(resolve));
  openPhonePage(document.body);
  await until(() => readings.length === 1);
  readings.shift()!(Response.json(state));
  await until(() => seen().includes("Connected"));
  // The next reading is on its way when the link is opened in the same tab.
  await until(() => readings.length === 1);
  location.hash = "pair=used";
  await until(() => seen().includes("This link was already used."));
  readings.shift()!(Response.json(state));
  for (let frames = 0; frames < 10; frames++) await frame();
  assert.ok(seen().includes("This link was already used."), seen());
});
