import "./agent-notice.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, test } from "../../../../test/pages/harness.ts";
import { buildNoticeCard } from "./notice-card.ts";

test("the button opens once, the cross only dismisses, and the next card keeps nothing of the last", async () => {
  const said: string[] = [];
  const hear: Record<string, (payload: unknown) => void> = {};
  const listen = (name: string) => (listener: () => void) => Object.assign(hear, { [name]: listener });
  const say = (word: string) => () => said.push(word);
  Object.assign(window, {
    zpAgentNotice: {
      onState: listen("state"),
      onCountdown: listen("countdown"),
      press: say("press"),
      click: say("click"),
      dismiss: say("dismiss"),
      hover() {},
      setReducedMotion() {},
    },
  });
  const card = document.body.appendChild(buildNoticeCard());
  // When the window opens, it shows for a moment what the page drew before its first card.
  assert.equal(card.checkVisibility({ visibilityProperty: true }), false);
  hear.state!({ title: "Standup", body: "Starting soon", tone: "attention", action: "Join", stays: false });
  hear.countdown!(60_000);
  await person.click(card.querySelector(".t-btn")!);
  await person.click(card.querySelector(".t-notice__close")!);
  assert.deepEqual(said, ["press", "click", "dismiss"]);

  hear.state!({ title: "", body: "", tone: "none", action: "Open", stays: true });
  assert.deepEqual([card.textContent, card.classList.contains("is-counting")], ["TamselOpen", false]);
  await assertAccessible("the card");
});
