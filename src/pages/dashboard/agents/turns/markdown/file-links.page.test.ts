import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import {
  chatRecord,
  closing,
  exchange,
  said,
  tool,
  user,
} from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../../../common/contract/records/chat.ts";
import type { HelperMessage, ReviewMessage } from "../../../../../common/contract/records/chat-message.ts";
import { all, ask, atRest, openWith, SHOP, texts } from "../../conversation/conversation.fixture.ts";
import { redraw } from "../../model/redraw.ts";

test("only names whose file is found become links, each is asked for once, and a click opens the found file", async () => {
  const chatId = await openWith([]);
  const there = ["cart.js", "src/tax.ts", "docs/a.md", "plot.png"];
  bridge.answer("resolvePath", ({ path }) =>
    there.includes(path) ? { ok: true, path: `/found/${path}`, isDirectory: false } : { ok: false },
  );
  const turn = await ask(chatId);
  turn.stream("See cart.js");
  await until(() => texts("[data-file]").length);
  const rest = "on, `src/tax.ts:12`, `gone.ts` and plot.png in /tmp/out.\n\n```\ndocs/a.md\n```";
  turn.stream(rest);
  await atRest();
  const linked = ["src/tax.ts:12", "plot.png", "docs/a.md"];
  assert.deepEqual(texts("[data-file]"), linked);
  turn.end(`See cart.js${rest}`);
  await atRest();

  const asked = bridge.calls("resolvePath").length;
  redraw.chat(chatId);
  redraw.now();
  assert.deepEqual([texts("[data-file]"), bridge.calls("resolvePath").length], [linked, asked]);
  assert.deepEqual(bridge.calls("resolvePath").at(-1)![0].dirs, ["/tmp/out"]);
  await assertAccessible("links to files");
  await person.click(all("[data-file]")[0]!);
  await until(() => bridge.calls("resolvePath").at(-1)![0].path === "/found/src/tax.ts");
});

test("a file that was named before it was written is a link in the answer that presents it", async () => {
  const chatId = await openWith([]);
  let isWritten = false;
  bridge.answer("resolvePath", ({ path }) =>
    isWritten ? { ok: true, path: `/found/${path}`, isDirectory: false } : { ok: false },
  );
  const turn = await ask(chatId);
  turn.stream("I write report.md now.");
  await atRest();
  turn.save(said("I write report.md now."));
  turn.save(tool("Write", "report.md"));
  isWritten = true;
  turn.end("All is in report.md.");
  await until(() => texts(".agent-turn-answer [data-file]").join() === "report.md");
});

/** What an agent writes, with the file and the line that a click opens. */
const POINTERS: [written: string, opens: string][] = [
  ["src/cart.ts", "src/cart.ts"],
  ["the total (src/cart.ts:12), as", "src/cart.ts:12"],
  ["src/cart.ts:12:5.", "src/cart.ts:12"],
  ["src/cart.ts:12-40;", "src/cart.ts:12"],
  ["src/cart.ts#L12", "src/cart.ts:12"],
  ["src/cart.ts#L12-L40", "src/cart.ts:12"],
  ["src/cart.ts(12,5): error", "src/cart.ts:12"],
  ["**src/cart.ts:12**", "src/cart.ts:12"],
  ["请看src/cart.ts:12，然后", "src/cart.ts:12"],
  ["“src/cart.ts:12”", "src/cart.ts:12"],
  ["./src/cart.ts", "src/cart.ts"],
  ["/w/shop/src/cart.ts:12", "src/cart.ts:12"],
  ["`src/cart.ts:12`", "src/cart.ts:12"],
  ["`src/cart.ts(12)`", "src/cart.ts:12"],
  ["`src/cart.ts (line 12)`", "src/cart.ts:12"],
  ["[here](src/cart.ts:12)", "src/cart.ts:12"],
  ["[here](src/cart.ts#L12)", "src/cart.ts:12"],
  ["[here](src/cart.ts#L12C5-L13C1)", "src/cart.ts:12"],
  ["[here](src/cart.ts#the-total)", "src/cart.ts"],
  ["[cart.ts:12](src/cart.ts)", "src/cart.ts:12"],
  ["[`cart.ts`](/w/shop/src/cart.ts:12)", "src/cart.ts:12"],
  ["app/[slug]/page.tsx:12", "app/[slug]/page.tsx:12"],
  ["`app/[slug]/page.tsx`", "app/[slug]/page.tsx"],
  ["[app/[slug]/page.tsx](app/[slug]/page.tsx#L12)", "app/[slug]/page.tsx:12"],
  ["app/(auth)/login.tsx:12", "app/(auth)/login.tsx:12"],
  ["`app/(auth)/login.tsx:12`", "app/(auth)/login.tsx:12"],
  ["[login](app/(auth)/login.tsx:12)", "app/(auth)/login.tsx:12"],
  ["app/posts.$id.tsx", "app/posts.$id.tsx"],
  ["`app/posts.$id.tsx:12`", "app/posts.$id.tsx:12"],
  ["[[...all]].tsx:12", "[[...all]].tsx:12"],
  ["src/+page.svelte", "src/+page.svelte"],
  ["main.c", "main.c"],
  ["`main.c:12`", "main.c:12"],
  ["`Prüfung für Beträge.ts:12`", "Prüfung für Beträge.ts:12"],
  ["[Prüfung](Prüfung für Beträge.ts:12)", "Prüfung für Beträge.ts:12"],
  ["[Prüfung](<Prüfung für Beträge.ts>)", "Prüfung für Beträge.ts"],
  ["Größe.ts:12", "Größe.ts:12"],
  ["src/snake\\_case.ts:12", "src/snake_case.ts:12"],
  ["`说明.ts:12`", "说明.ts:12"],
  ["```\nsrc/cart.ts:12\n```", "src/cart.ts:12"],
  ["| src/cart.ts:12 | b |\n|-|-|", "src/cart.ts:12"],
];

const lines = Array.from({ length: 50 }, (_, index) => `row ${index + 1}`).join("\n");

async function openChatOf(chat: ChatRecord, files: string[]): Promise<void> {
  await openAgentsView({
    projects: [SHOP],
    chats: [chat],
    open: chat.id,
    prepare() {
      bridge.answer("resolvePath", ({ path }) => {
        const full = path.startsWith("/") ? path : `/w/shop/${path.replace(/^\.\//, "")}`;
        return files.includes(full.slice("/w/shop/".length))
          ? { ok: true, path: full, isDirectory: false }
          : { ok: false };
      });
      bridge.answer("previewReadFile", ({ path }) => {
        const file = { path, name: path, missing: false, size: 1, diff: "", content: lines };
        // Each read tells of another version, so that nothing of the last one is shown.
        return { ok: true, ...file, kind: "code", mtimeMs: bridge.calls("previewReadFile").length };
      });
    },
  });
  await atRest();
}

/** Clicks a link, and returns the file and the marked line that the preview then shows. */
async function whereItLeads(link: HTMLElement): Promise<string> {
  const asked = bridge.calls("previewReadFile").length;
  link.click();
  await until(() => bridge.calls("previewReadFile").length > asked);
  await frame();
  const path = bridge.calls("previewReadFile").at(-1)![0].path.slice("/w/shop/".length);
  const line = document.querySelector(".agent-viewer .is-target .agent-line-number");
  return line ? `${path}:${line.textContent}` : path;
}

test("a link to a file shows the name's real ending, and opens that file", async () => {
  const name = "evil\u202egnp.sh";
  await openChatOf(chatRecord({ messages: exchange("Where?", `In \`${name}\`.`) }), [name]);
  assert.deepEqual(texts("[data-file]"), ["evil\\u202egnp.sh"]);
  assert.equal(await whereItLeads(all("[data-file]")[0]!), name);
});

test("each way to point at a file and a line in it leads there", async () => {
  const messages = exchange("Where?", POINTERS.map(([written]) => written).join("\n\n"));
  const files = POINTERS.map(([, opens]) => opens.replace(/:12$/, ""));
  await openChatOf(chatRecord({ messages }), files);
  assert.deepEqual(texts(".agent-msg-text > :not(:has([data-file]), [data-file])"), []);
  const opened: string[] = [];
  for (const link of all("[data-file]")) opened.push(await whereItLeads(link));
  assert.deepEqual(
    opened,
    POINTERS.map(([, opens]) => opens),
  );
});

test("wherever an agent writes, the files that it names are links to their lines", async () => {
  const places = "note report answer summary finding review aside source".split(" ");
  const question = user("Where?");
  const review: ReviewMessage = {
    ...said("In review.ts:8."),
    kind: "review",
    review: {
      action: "REVISE_ACTOR",
      summary: "See summary.ts:8.",
      issues: [{ title: "Wrong", file: "finding.ts", line: 8 }],
    },
  };
  const helper: HelperMessage = { ...said("In report.ts:8."), kind: "agent", name: "Explore", done: true };
  const answer = said("In answer.ts:8.\n\nSources:\n- source.ts:8");
  const aside = { id: "a", question: "And?", answer: "In aside.ts:8.", turnId: question.id };
  const chat = chatRecord({
    messages: [question, said("See note.ts:8."), helper, answer, closing(), review],
    sideAnswers: [{ ...aside, model: "", at: 1, answeredAt: 2 }],
  });
  await openChatOf(
    chat,
    places.map((name) => `${name}.ts`),
  );
  for (let closed = [""]; closed.length; closed = texts("details:not([open]) > summary")) {
    for (const fold of all("details:not([open]) > summary")) fold.click();
    await atRest();
  }
  const opened = new Set<string>();
  for (const link of all("[data-file]")) opened.add(await whereItLeads(link));
  assert.deepEqual([...opened].toSorted(), places.map((name) => `${name}.ts:8`).toSorted());
});

test("sources fold into one line that stays unfolded, and a web source can be shown as a QR code", async () => {
  const list = [..."abcde"].map((name) => `- https://${name}.org`).join("\n");
  const chatId = await openWith(exchange("Who says?", `They do.\n\nSources:\n${list}`));
  const shown = () => texts(".agent-sources > :not([hidden])");
  assert.deepEqual(shown(), ["Sources", "a.org", "b.org", "+3 more"]);
  await person.click(all(".agent-sources-more")[0]!);
  redraw.chat(chatId);
  await frame();
  assert.deepEqual(shown().slice(5), ["e.org", "Show less"]);

  bridge.answer("linkQr", (url) => ({ ok: true, url, qr: "data:," }));
  await person.click(all(".agent-src")[1]!, { button: "right" });
  await person.click(
    [...document.querySelectorAll("[role=menuitem]")].find((item) => item.textContent.includes("QR"))!,
  );
  await until(() => document.querySelector(".agent-link-qr")?.textContent === "https://b.org/");
});
