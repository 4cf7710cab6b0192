import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { closing, tool } from "../../../../../test/pages/agents/records.ts";
import { bridge, setTheme, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ArtifactItem, TurnFile } from "../../../../common/contract/records/outputs.ts";
import { fromCodexChanges } from "../../../../common/rules/chats/agent-edit-diff.ts";
import { h } from "../../../design/elements.ts";
import { switches } from "../../../shared/switches.ts";
import { openInSplit } from "../model/chats/split.ts";
import { redraw } from "../model/redraw.ts";
import { announce } from "../model/view-events.ts";
import {
  click,
  goTo,
  openPages,
  openShop,
  pickForTab,
  press,
  SHOP,
  strip,
} from "../preview/column.fixture.ts";
import { isOnScreen } from "../preview/column-state.ts";
import { openFolderChanges } from "./folder-changes.ts";
import { find, openChangedShop, texts, turnFile } from "./outputs.fixture.ts";

const picked = () => find(".agent-diff-bar > button")?.textContent;

// The first in this file, since the column has all its code from then on.
test("a changed file that is pressed in its card is scrolled to, and the diff stays there behind another tab", async () => {
  await openChangedShop([Array.from({ length: 40 }, (_, at) => turnFile(`src/${at}.ts`))]);
  await person.click(find(".agent-changes-toggle"));
  document.querySelectorAll<HTMLElement>(".agent-changes-files > button")[20]!.click();
  const target = () => find(".agent-diff-file.is-target");
  const isThere = () => target() && find(".agent-diff-list").scrollTop === target().offsetTop;
  await until(isThere);
  await openPages("a");
  assert.equal(target(), null);
  await click("Changes");
  await until(isThere);
});

test("an edit shows its first changed lines, the card lists code before notes, and the switch hides both", async () => {
  const edit = fromCodexChanges([
    { path: `${SHOP.path}/src/new.ts`, kind: "add", diff: "let a = 1;\n".repeat(30) },
    { path: "/etc/a/b/c.txt", kind: "update", diff: "@@ -10,2 +12,2 @@\n same\n-old\n+new" },
  ])!;
  await openChangedShop(
    [[turnFile("README.md"), turnFile("src/new.ts", { status: "added" })]],
    [tool("Edit", "src/new.ts", { edit })],
  );
  await person.click(find(".agent-turn summary"));
  await until(() => texts(".agent-edit-card .agent-line").length === 12);
  assert.deepEqual(texts(".agent-edit-card .agent-change-note"), [
    "18 more lines. Open in the preview to see all.",
  ]);
  assert.deepEqual(texts(".agent-edit-card option"), ["src/new.ts", "a/b/c.txt"]);
  await person.click(find(".agent-changes-toggle"));
  assert.deepEqual(texts(".agent-changes-files > button"), ["src/new.tsNew+1-1", "README.md+1-1"]);
  await picture("cards");
  await assertAccessible("the view");
  find(".agent-edit-card select").focus();
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await person.press(key);
  assert.deepEqual(texts(".agent-edit-card .agent-line-number"), ["12", "11", "13"]);

  switches.agentCodeChanges = false;
  redraw.all();
  await until(
    () => !find(".agent-edit-card").checkVisibility() && !find(".agent-changes-card").checkVisibility(),
  );
});

test("signs that would reorder or hide code or a file's name are written out, and wide blanks are blanks", async () => {
  const path = "src/9.41\u202fPM evil\u202egnp.sh";
  const line = "/*\u202e } \u2066if (isAdmin)\u2069 \u2066 begin admins only */ // 山田\u3000太郎\u00a0!";
  const edit = fromCodexChanges([{ path: `${SHOP.path}/${path}`, kind: "add", diff: line }])!;
  const changed = turnFile(path, { diff: `@@ -0,0 +1 @@\n+${line}` });
  await openChangedShop([[changed]], [tool("Edit", path, { edit })]);
  await person.click(find(".agent-turn summary"));
  await person.click(find(".agent-changes-head > .t-btn"));
  await until(() => texts(".agent-line").length === 2);
  const shown =
    "/*\\u202e } \\u2066if (isAdmin)\\u2069 \\u2066 begin admins only */ // 山田\u3000太郎\u00a0!";
  assert.deepEqual(texts(".agent-line-code"), [shown, shown]);
  assert.deepEqual([...new Set(texts(".agent-change-path"))], ["src/9.41\u202fPM evil\\u202egnp.sh"]);
  await picture("written-out");
});

test("pressed by key, Open diff leads to the first changed file, and Escape back to the button", async () => {
  await openChangedShop([[turnFile("src/cart.ts"), turnFile("src/tax.ts")]]);
  const button = find(".agent-changes-head > .t-btn");
  button.focus();
  await person.press("Enter");
  await until(() => document.activeElement?.textContent === "src/cart.ts+1-1", "the keyboard is in the diff");
  await person.press("Escape");
  assert.deepEqual([document.activeElement, isOnScreen("preview")], [button, true]);
});

test("the Changes tab reveals lines while the file is unchanged, follows new turns until one is picked, and follows the chat", async () => {
  const turns = [
    [turnFile("src/cart.ts"), turnFile("lock.json", { added: 200 }), turnFile("logo.png", { binary: true })],
  ];
  await openChangedShop(turns);
  bridge.answer("turnChangesLines", ({ from, to }) =>
    from > 70
      ? { ok: true, from, lines: Array.from({ length: to - from + 1 }, (_, at) => `line(${from + at});`) }
      : { ok: false, moved: true },
  );
  let error = "The chat is busy.";
  bridge.answer("turnChangesRead", ({ metaId }) =>
    error ? { ok: false, error } : { ok: true, source: "git", files: turns[Number(metaId.slice(5)) - 1]! },
  );
  await click("Open diff");
  await until(() => texts(".agent-diff-list")[0] === error);
  error = "";
  await click("Open diff");
  await until(() => texts(".agent-diff-gap").join() === "99 unchanged lines,7 unchanged lines");
  assert.match(texts(".agent-diff-body")[1]!, /^Large change: 201 lines/);
  await click("7 unchanged lines");
  await click("99 unchanged lines");
  assert.deepEqual(
    [texts(".agent-diff-gap"), texts(".agent-diff-body .agent-line")[0]],
    [["79 unchanged lines"], "80 line(80);"],
  );
  await click("79 unchanged lines");
  assert.equal(find(".agent-diff-gap").dataset.tip, "This file has changed since this turn");
  await click("Split");
  assert.equal(texts(".agent-diff-pair")[21], "101-return net;101+return net * (1 + tax); // With tax.");
  setTheme("light");
  await picture("changes-split");
  await assertAccessible("the view");

  function endTurn(): void {
    turns.push([turnFile("later.ts")]);
    const changes = { source: "git" as const, added: 1, removed: 1, count: 1, files: [] };
    bridge.tell("shop", {
      kind: "message-update",
      message: closing({ id: `turn-${turns.length}`, changes }),
    });
  }
  endTurn();
  await until(() => picked() === "Turn 2 (latest)");
  await click("Turn 2 (latest)");
  await person.click(find(".t-menu [role=menuitemradio]"));
  await until(() => !find(".t-menu"));
  endTurn();
  await until(() => picked() === "Turn 2");

  await goTo("blog");
  await until(() => texts(".agent-diff-list .t-empty__title")[0] === "No changes yet");
});

test("a change to hundreds of files draws those that come into sight, and leads to the one that was asked for", async () => {
  await openChangedShop([Array.from({ length: 300 }, (_, at) => turnFile(`src/${at}.ts`))]);
  announce({ kind: "changes-asked", chatId: "shop", metaId: "turn-1", path: "src/299.ts" });
  const files = () => [...document.querySelectorAll(".agent-diff-file")];
  const linesOf = (at: number) => files()[at]?.querySelectorAll(".agent-line").length;
  await until(() => linesOf(299) === 3 && files()[299]!.getBoundingClientRect().bottom <= innerHeight);
  await click("Split");
  assert.equal(linesOf(150), 0);
  files()[150]!.scrollIntoView();
  await until(() => files()[150]!.querySelectorAll(".agent-diff-pair").length === 2);
  assert.ok(texts(".agent-line").length < 400);
});

test("Artifacts marks what is new, opens an answer in a tab and a folder in place, and keeps no answer in the page's store", async () => {
  const at = Date.now() - 3_570_000;
  const source = "# Prices\n\nAll prices now hold the tax.";
  const items: ArtifactItem[] = [
    {
      id: "answer:turn-1",
      kind: "answer",
      group: "answers",
      icon: "answer",
      name: "Prices",
      type: "Saved answer",
      at,
      source,
      messageId: "turn-1",
      userId: "ask-1",
      savedAt: at,
    },
    {
      id: "file:r",
      kind: "file",
      group: "documents",
      icon: "pdf",
      name: "report.pdf",
      type: "PDF",
      at,
      path: "/report.pdf",
      where: "docs",
      size: 9,
      userId: "",
    },
    {
      id: "folder:g",
      kind: "folder",
      group: "folders",
      icon: "folder",
      name: "gallery",
      type: "5 files",
      at,
      path: "/gallery",
      where: "",
    },
  ];
  await openChangedShop([[turnFile("a.ts")]]);
  bridge.answer("chatArtifacts", () => ({ ok: true, items, complete: true, cwd: SHOP.path }));
  bridge.answer("artifactsFolder", () => ({ ok: false, error: "That folder is gone." }));
  bridge.answer("artifactThumbnail", () => "");
  bridge.tell("shop", { kind: "turn-end", ok: true });
  await until(() => find("#agentArtifactsBtn.has-dot"));
  await click("Artifacts: new or updated items");
  await until(() => texts(".agent-artifact").length === 3 && !find("#agentArtifactsBtn.has-dot"));
  assert.equal(texts(".agent-artifact")[1], "report.pdfdocs  ·  PDF1h");
  assert.ok(!JSON.stringify({ ...localStorage }).includes("hold the tax"));
  await picture("artifacts");
  await assertAccessible("the view");

  await click("Open folder gallery");
  await until(() => texts(".agent-artifacts-line")[0] === "That folder is gone.Try again");
  await click("Back to Artifacts");
  await click("Grid");
  await picture("artifacts-grid");
  await click("Open Prices");
  assert.equal(strip(), "Artifacts [Prices]");
  // On a busy computer the mark may have faded before the click returns.
  const isMarked = until(() => find(".agent-turn").getAnimations().length > 0);
  await click("Show in chat");
  await isMarked;
});

test("the pictures of a grid are small, and made one after the other for the cards in sight, and the grid keeps its place", async () => {
  const photo = h("canvas", { width: 1600, height: 500 }).toDataURL();
  const items = Array.from(
    { length: 90 },
    (_, number): ArtifactItem => ({
      id: `file:${number}`,
      kind: "file",
      group: "images",
      icon: "image",
      name: `${number}.png`,
      type: "PNG",
      at: 1,
      path: `/${number}.png`,
      where: "",
      size: 9,
      userId: "",
    }),
  );
  let atOnce = 0;
  let most = 0;
  await openChangedShop([[turnFile("a.ts")]]);
  bridge.answer("chatArtifacts", () => ({ ok: true, items, complete: true, cwd: SHOP.path }));
  bridge.answer("artifactThumbnail", async ({ path }) => {
    most = Math.max(most, ++atOnce);
    await frame();
    atOnce--;
    return path === "/0.png" ? "data:image/png,broken" : photo;
  });
  await person.click(find("#agentArtifactsBtn"));
  await until(() => texts(".agent-artifact").length === 90);
  await click("Grid");
  const pictures = () => [...document.querySelectorAll<HTMLImageElement>(".agent-artifact-tile > img")];
  await until(() => pictures()[0]?.naturalWidth);
  const [{ naturalWidth, naturalHeight }] = pictures() as [HTMLImageElement];
  assert.deepEqual([naturalWidth, naturalHeight], [320, 100]);
  find(".agent-artifact:last-child").scrollIntoView();
  await until(() => find(".agent-artifact:last-child img"));
  assert.ok(pictures().length < 80, `${pictures().length} pictures`);
  assert.equal(most, 1);

  const { scrollTop } = find(".agent-artifacts-body");
  await openPages("a");
  await click("Artifacts");
  await until(() => scrollTop > 0 && find(".agent-artifacts-body").scrollTop === scrollTop, "the same place");
});

test("a chat beside the focused one shows that it has made something new", async () => {
  await openChangedShop([[turnFile("a.ts")]]);
  const made: ArtifactItem = {
    id: "folder:g",
    kind: "folder",
    group: "folders",
    icon: "folder",
    name: "gallery",
    type: "5 files",
    at: 1,
    path: "/gallery",
    where: "",
  };
  const changed = new Set<string>();
  bridge.answer("chatArtifacts", ({ chatId }) => ({
    ok: true,
    items: changed.has(chatId) ? [made] : [],
    complete: true,
    cwd: SHOP.path,
  }));
  await openInSplit("blog");
  await until(() => bridge.calls("chatArtifacts").length === 2);
  changed.add("shop");
  bridge.tell("shop", { kind: "turn-end", ok: true });
  await until(() => find("[data-pane-id=agentArtifactsBtn].has-dot"));
  assert.ok(!find("#agentArtifactsBtn.has-dot"));
});

test("an answer that is saved while the Artifacts tab is open is marked there once", async () => {
  const items: ArtifactItem[] = [];
  await openChangedShop([[turnFile("a.ts")]]);
  bridge.answer("chatArtifacts", () => ({ ok: true, items: [...items], complete: true, cwd: SHOP.path }));
  bridge.answer("chatSavedAnswer", ({ id = "" }) => {
    const common = { name: "Done.", type: "Saved answer", at: 1, savedAt: 1, source: "Done.", userId: "" };
    items.push({
      id: `answer:${id}`,
      kind: "answer",
      group: "answers",
      icon: "answer",
      messageId: id,
      ...common,
    });
    return { ok: true, savedAnswers: [] };
  });
  await person.click(find("#agentArtifactsBtn"));
  await until(() => texts(".agent-artifacts .t-empty__title").length === 1);
  await click("Save to Artifacts");
  await until(() => find(".agent-artifact.is-marked"));
  await click("Grid");
  assert.deepEqual([texts(".agent-artifact").length, find(".agent-artifact.is-marked")], [1, null]);
});

test("a saved answer is renamed, saved as a file and removed from its menu, and a chart is drawn in its card and its tab", async () => {
  const inChat = { at: Date.now(), messageId: "turn-1", userId: "ask-1" };
  const sales = {
    type: "bar",
    title: "Sales",
    labels: ["May", "June"],
    series: [{ name: "Sold", data: [3, 5] }],
  };
  const answer: ArtifactItem = {
    ...inChat,
    id: "answer:turn-1",
    kind: "answer",
    group: "answers",
    icon: "answer",
    name: "Prices",
    type: "Saved answer",
    source: "All prices hold the tax.",
    savedAt: 1,
  };
  const items: ArtifactItem[] = [
    answer,
    {
      ...inChat,
      id: "chart:a:0",
      kind: "chart",
      group: "images",
      icon: "chart",
      name: "Sales",
      type: "Bar chart in an answer",
      source: JSON.stringify(sales),
    },
  ];
  await openChangedShop([[turnFile("a.ts")]]);
  bridge.answer("chatArtifacts", () => ({
    ok: true,
    items: structuredClone(items),
    complete: true,
    cwd: SHOP.path,
  }));
  await person.click(find("#agentArtifactsBtn"));
  await until(() => texts(".agent-artifact").length === 2);

  bridge.answer("chatSavedAnswer", () => ({ ok: false, error: "The disk is full." }));
  await pickForTab("Open Prices", "Rename…");
  await person.type("Net/gross: मूल्य");
  await picture("artifacts-rename");
  await press("Enter");
  await until(() => toastText() === "The disk is full.");
  bridge.answer("chatSavedAnswer", (asked) => {
    if (asked.action === "rename") answer.name = asked.title;
    else items.shift();
    return { ok: true, savedAnswers: [] };
  });
  await click("Rename");
  await until(() => texts(".agent-artifact-main")[0] === "Net/gross: मूल्य" && !find(".t-dialog"));

  bridge.answer("chatSaveExport", () => ({ ok: true, path: "/answer.md" }));
  await pickForTab("Open Net/gross: मूल्य", "Save as a Markdown file…");
  assert.deepEqual(bridge.calls("chatSaveExport").flat(), [
    { filename: "Net-gross- मूल्य.md", text: "All prices hold the tax.", title: "Save answer" },
  ]);
  await click("Grid");
  await until(() => find(".agent-artifact-tile agent-chart-plot :is(svg, canvas)"));
  await picture("artifacts-chart-card");
  await pickForTab("Open Net/gross: मूल्य", "Remove from Artifacts");
  await until(() => texts(".agent-artifact-main").join() === "Sales");

  await pickForTab("Open Sales", "Open in a new tab");
  await until(() => find(".agent-artifact-doc agent-chart-plot :is(svg, canvas)"));
  await picture("artifacts-chart");
});

test("a chat whose agent changed files by commands lists what its folder shows, and follows its turns", async () => {
  const turns: TurnFile[][] = [];
  await openChangedShop(turns);
  const files: { status: "added" | "modified"; path: string; fullPath: string }[] = [];
  const counts = { addedCount: 0, modifiedCount: 0, deletedCount: 0 };
  bridge.answer("fileSummary", () => ({ ok: true, title: `${files.length} changed`, files, ...counts }));
  await click("Changed files");
  await until(() => texts(".agent-diff-list .t-empty__title")[0] === "No changes yet");
  files.push({ status: "modified", path: "src/cart.ts", fullPath: `${SHOP.path}/src/cart.ts` });
  bridge.begin("shop").end("I ran the formatter.");
  await until(() => texts(".agent-folder-changes button").join() === "editsrc/cart.ts");
  assert.equal(picked(), "Not committed yet");
  await picture("changes-by-commands");
  await assertAccessible("the view");

  // The first edit is recorded while the folder is still looked at.
  const slowLook = Promise.withResolvers<void>();
  const looks = bridge.calls("fileSummary").length;
  bridge.answer("fileSummary", () =>
    slowLook.promise.then(() => ({ ok: true, title: "", files, ...counts })),
  );
  bridge.begin("shop").end("I ran it again.");
  await until(() => bridge.calls("fileSummary").length > looks);
  turns.push([turnFile("src/cart.ts")]);
  bridge.begin("shop").end("I added the tax.");
  await until(() => texts(".agent-diff-body").length === 1);
  slowLook.resolve();
  await frame();
  assert.deepEqual([texts(".agent-diff-body").length, picked()], [1, "Turn 1 (latest)"]);
});

test("a folder with thousands of changed files lists them at once, and builds only the rows that are looked at", async () => {
  await openShop();
  const files = Array.from({ length: 5000 }, (_, at) => ({
    status: "added" as const,
    path: `lib/${at}.ts`,
    fullPath: `${SHOP.path}/lib/${at}.ts`,
  }));
  const counts = { addedCount: 5000, modifiedCount: 0, deletedCount: 0 };
  bridge.answer("fileSummary", () => ({ ok: true, title: "5000 files changed", files, ...counts }));
  await openFolderChanges(SHOP.path);
  const rows = () => texts(".agent-folder-changes button");
  await until(() => rows()[0] === "newlib/0.ts");
  assert.ok(rows().length < files.length);
  await picture("folder-changes");
  find(".agent-changes-files").lastElementChild!.scrollIntoView({ block: "end" });
  await until(() => rows().at(-1) === "newlib/4999.ts");
});
