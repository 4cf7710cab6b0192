import "./meeting-pill.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, test, until } from "../../../../test/pages/harness.ts";
import type { Done } from "../../../common/contract/answers.ts";
import type { MeetingPrompt } from "../../../common/contract/meeting-pill.ts";
import { buildCallCard } from "./call-card.ts";

function openCard() {
  const said: string[] = [];
  let show: (state: MeetingPrompt) => void = () => {};
  let answer = Promise.withResolvers<Done>();
  const say = (word: string) => async () => {
    said.push(word);
    return { ok: true };
  };
  Object.assign(window, {
    zpMeetingPill: {
      onState: (listener: typeof show) => {
        show = listener;
      },
      start: () => {
        said.push("start");
        return answer.promise;
      },
      expire: say("expire"),
      dismiss: say("dismiss"),
    },
  });
  const card = document.body.appendChild(buildCallCard());
  const offer = (durationMs: number) =>
    show({ mode: "detected", title: "Meeting detected", subtitle: "Zoom", durationMs, shownAt: 0 });
  return {
    said,
    card,
    offer,
    take: card.querySelector<HTMLElement>(".t-btn")!,
    answerWith(done: Done) {
      answer.resolve(done);
      answer = Promise.withResolvers();
    },
  };
}

test("notes are asked for once, and a refusal stays to be read and tried again", async () => {
  const { said, card, offer, take, answerWith } = openCard();
  offer(15_000);
  await person.click(take);
  await person.click(take);
  assert.deepEqual([said, card.classList.contains("is-counting")], [["start"], false]);
  answerWith({ ok: false, error: "Already recording." });
  await until(() => card.classList.contains("is-error"));
  assert.match(card.textContent!, /Already recording\./);
  await person.click(take);
  assert.deepEqual(said, ["start", "start"]);
  answerWith({ ok: true });
  await person.click(card.querySelector(".t-notice__close")!);
  assert.deepEqual(said.slice(2), ["dismiss"]);
});

test("the card tells that its time is up, also when the same call is offered again", async () => {
  const { said, offer } = openCard();
  // Under the pointer its time stands still.
  await person.move({ x: 500, y: 500 });
  offer(30);
  await until(() => said.length === 1);
  offer(30);
  await until(() => said.length === 2);
  assert.deepEqual(said, ["expire", "expire"]);
  await assertAccessible("the offer");
});
