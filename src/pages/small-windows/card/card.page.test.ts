import "./card.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, seenText, test, until } from "../../../../test/pages/harness.ts";
import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { buildCardPage } from "./card-page.ts";

const WORDS = "Please move the release to Thursday.";

function openCard() {
  let tell: (event: BackendEvent) => void = () => {};
  const seen = { shown: "", copied: "", deleted: [] as string[] };
  const answers = { copy: true, deleted: 200 };
  Object.assign(window, {
    zpCard: {
      show: ({ variant }: { variant: string }) => Object.assign(seen, { shown: variant }),
      hide: () => Object.assign(seen, { shown: "" }),
      copy: async (copied: string) => Object.assign(seen, { copied }) && { ok: answers.copy },
    },
    zpBackend: {
      onEvent: (listener: typeof tell) => (tell = listener),
      async request(method: string, path: string) {
        if (method === "GET") return { status: 200, data: { selected: "agy" } };
        seen.deleted.push(path);
        return { status: answers.deleted };
      },
    },
  });
  document.body.append(buildCardPage());
  const button = (label: string) =>
    [...document.querySelectorAll("button")].find((one) => one.checkVisibility() && seenText(one) === label)!;
  return {
    seen,
    answers,
    button,
    text: () => seenText(document.body),
    lose: (text: string) => tell({ type: "no_target", text, words: 6, duration_sec: 3.44, reason: "failed" }),
    learn: (terms: string[], more = {}) => tell({ type: "dictionary_learned", terms, ids: [5], ...more }),
  };
}

test("words without a text field stay on the card until the clipboard has them, whatever else is learnt meanwhile", async () => {
  const { seen, answers, button, text, lose, learn } = openCard();
  lose("  ");
  assert.equal(seen.shown, "");
  lose(WORDS);
  // Under the pointer the card waits, however long the checks take.
  await person.move(document.querySelector(".card__text")!);
  learn(["silent"], { showNotice: false });
  learn(["Zofia"]);
  assert.deepEqual([seen.shown, text().includes(WORDS)], ["card", true]);
  assert.match(text(), /6 words · 3\.4s/);
  assert.equal(text().includes("On-device"), false);
  await picture("dictation-card");
  await assertAccessible("the dictation card");

  answers.copy = false;
  await person.click(button("Copy"));
  await until(() => text().includes("Could not copy."));
  assert.deepEqual([seen.shown, text().includes(WORDS)], ["card", true]);
  answers.copy = true;
  await person.click(button("Copy"));
  await until(() => seen.shown === "notice");
  assert.equal(seen.copied, WORDS);
  assert.match(text(), /Learned “Zofia”/);
});

test("Undo says when it failed and can be tried again; a word that is gone already counts as removed", async () => {
  const { seen, answers, button, text, learn } = openCard();
  learn(["alpha", "alpha", " ", "beta"]);
  assert.match(text(), /Learned 2 words\s+alpha, beta/);
  answers.deleted = 500;
  await person.click(button("Undo"));
  await until(() => text().includes("Couldn't undo. Try again."));
  await assertAccessible("the notice that could not be undone");
  answers.deleted = 404;
  // It says so for a moment only.
  await Promise.all([until(() => text().includes("Removed 2 words")), person.click(button("Undo"))]);
  assert.deepEqual(seen.deleted, ["/api/dictionary/5", "/api/dictionary/5"]);
  await until(() => seen.shown === "");
});
