import { strToU8, zipSync } from "fflate";
import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { tool } from "../../../../../test/pages/agents/records.ts";
import { bridge, setTheme, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { SlidesPdfAnswer } from "../../../../common/contract/records/preview.ts";
import { justBeforePress } from "../../../design/page.fixture.ts";
import { cursorFreeAfterAnswer } from "../model/chats/message-box.ts";
import { previewColumn } from "../model/preview/column.ts";
import type { TabEditor } from "../model/preview/tabs.ts";
import { state } from "../model/state.ts";
import { announce } from "../model/view-events.ts";
import { find, texts } from "../outputs/outputs.fixture.ts";
import {
  click,
  control,
  isSeen,
  openShop,
  part,
  press,
  SHOP,
  settled,
  strip,
} from "../preview/column.fixture.ts";
import { openFile } from "./viewers.fixture.ts";

function isInSight(node: Element): boolean {
  const { top, bottom, right } = node.getBoundingClientRect();
  return top > 0 && bottom < innerHeight && right <= innerWidth;
}

const letter = (word: string) =>
  zipSync({
    "_rels/.rels": strToU8(
      '<Relationships><Relationship Id="d" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>',
    ),
    "word/document.xml": strToU8(
      `<w:document xmlns:w="w"><w:body>${`<w:p><w:r><w:t>${word}</w:t></w:r></w:p>`.repeat(200)}</w:body></w:document>`,
    ),
  });

test("a file opens at the asked line however long it is, keeps its place, and a deleted one shows what it was", async () => {
  await openShop();
  await openFile("long.ts", { content: "const a = 1;\n".repeat(30_000) }, { line: 25_000 });
  await until(() => isInSight(find(".agent-line.is-target")));
  assert.equal(find(".agent-line.is-target").textContent, "25000const a = 1;");
  await openFile("train.log", { content: "Epoch 1\r\n 50%\r100%\n" });
  assert.deepEqual(texts(".agent-viewer .agent-line-code"), ["Epoch 1", " 50%\n100%", " "]);

  const diff =
    "diff --git a/q.sql b/q.sql\n--- a/q.sql\n+++ /dev/null\n@@ -1,2 +0,0 @@\n--- note\n-select 1;\n";
  await openFile("q.sql", { missing: true, content: "", diff }, { status: "deleted" });
  assert.deepEqual(texts(".agent-viewer .agent-line"), ["1--- note", "2-select 1;"]);
  await picture("deleted-file");
  await click("Deleted file");
  assert.deepEqual(texts(".agent-viewer .agent-line-code"), ["-- note", "select 1;"]);
  await click("long.ts");
  await until(() => isInSight(find(".agent-line.is-target")));
});

test("a JSON file without line ends wraps, since the browser draws nothing of a line that wide", async () => {
  await openShop();
  const content = JSON.stringify(Array.from({ length: 100_000 }, (_, id) => ({ id, name: `Mug ${id}` })));
  await openFile("products.json", { content });
  assert.deepEqual(texts(".agent-viewer .agent-line-code"), [content]);
  assert.ok(find(".agent-viewer .agent-line-code").getBoundingClientRect().right <= innerWidth);
});

test("Ctrl+A in an open file selects all of it, and nothing of the chat", async () => {
  await openShop();
  const lines = Array.from({ length: 3000 }, (_, at) => `line ${at}`).join("\n");
  for (const [name, file, words] of [
    ["long.txt", { content: lines }, lines],
    ["cart.csv", { content: "Name,Price\nMug,5" }, "Name\tPrice\nMug\t5"],
    ["letter.docx", { bytes: letter("Dear") }, "Dear\n\n".repeat(200).trim()],
  ] as const) {
    await openFile(name, file);
    await person.click(find(".agent-viewer"));
    await press("Control+A");
    await press("Control+C");
    assert.equal((await navigator.clipboard.readText()).trim(), words);
  }
});

test("a Markdown edit never replaces a newer file unasked, and a file that is not UTF-8 is not edited", async () => {
  await openShop();
  const file = await openFile("notes.md", { content: "# Notes\r\nSee [more](docs/more.md).\r\n" });
  assert.equal(find(".agent-viewer a").dataset.agentHref, "/files/docs/more.md");
  bridge.answer("previewSaveMarkdown", ({ force, text }) => {
    if (!force) return { ok: false, code: "changed", error: "Changed." };
    Object.assign(file, { content: text, mtimeMs: 2 });
    return { ok: true, size: 10, mtimeMs: 2 };
  });
  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  await person.type("Mine\n");
  await until(() => find(".agent-editor article").textContent.includes("Mine"));
  await press("Escape");
  await click("Keep editing");
  const isRefused = () => find(".agent-editor-status").textContent.startsWith("This file changed on disk");
  const { x, y, width, height } = control("Save").getBoundingClientRect();
  await justBeforePress(async () => {
    await click("Save");
    await until(isRefused);
  });
  // The second half of a double click.
  await person.click({ x: x + width / 2, y: y + height / 2 });
  assert.ok(isRefused());
  assert.equal(control("Save anyway").dataset.tip, undefined);
  // Many people press this key every few words, or hold it a little too long.
  await press("Control+S");
  await until(isRefused);
  await picture("markdown-editor");
  await assertAccessible("the view");
  announce({ kind: "folder-moved", moved: (path) => path.replace("/files/", "/moved/") });
  await click("Save anyway");
  await until(() => !find(".agent-editor") && find(".agent-viewer").textContent.includes("Mine"));
  assert.deepEqual(
    bridge.calls("previewSaveMarkdown").map(([{ path }]) => path),
    ["/files/notes.md", "/files/notes.md", "/moved/notes.md"],
  );
  assert.equal(file.content, "# Notes\r\nSee [more](docs/more.md).\r\nMine\r\n");

  Object.assign(file, { notUtf8: true, mtimeMs: 3 });
  await click("Edit");
  assert.match(toastText(), /not in UTF-8/);
  assert.equal(find(".agent-editor"), null);
});

test("a file is edited where it was read, and shown there afterwards, whether it was saved or not", async () => {
  await openShop();
  const file = await openFile("plan.md", { content: "Step\n\n".repeat(400) });
  bridge.answer("previewSaveMarkdown", ({ text }) => {
    Object.assign(file, { content: text, mtimeMs: 2 });
    return { ok: true, size: 10, mtimeMs: 2 };
  });
  find(".agent-viewer").scrollTop = 900;
  await settled();
  const progressOf = (area: HTMLElement) => area.scrollTop / (area.scrollHeight - area.clientHeight);
  const read = progressOf(find(".agent-viewer"));
  for (const [words, button] of [
    ["", "Cancel"],
    ["Done", "Save"],
  ] as const) {
    await click("Edit");
    await until(() => document.activeElement === find(".agent-editor textarea"));
    await until(
      () => Math.abs(progressOf(find(".agent-editor textarea")) - read) < 0.01,
      "the place in the text",
    );
    await person.type(words);
    await click(button);
    const isThere = () => !find(".agent-editor") && find(".agent-viewer").textContent.includes(words);
    await until(() => isThere() && find(".agent-viewer").scrollTop === 900, `the place after ${button}`);
  }
});

test("what is typed on right after a save goes to no agent", async () => {
  await openShop();
  await openFile("notes.md", { content: "Buy milk." });
  const { promise: written, resolve: write } = Promise.withResolvers<void>();
  bridge.answer("previewSaveMarkdown", () => written.then(() => ({ ok: true, size: 10, mtimeMs: 2 })));
  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  await person.type(" Clean");
  await press("Control+S");
  await person.type(" the kitchen");
  write();
  await until(() => !find(".agent-editor"));
  await person.type(" and the bath");
  await press("Enter");
  assert.equal(part<HTMLTextAreaElement>("agentComposerInput").value, "");
  assert.deepEqual(bridge.calls("chatSend"), []);
});

test("an open text or table that has been deleted offers its changes and what it held, and no empty page", async () => {
  await openShop();
  for (const name of ["notes.md", "sums.csv"]) {
    const file = await openFile(name, { content: "a,b\n" });
    Object.assign(file, { missing: true, content: "", diff: "@@ -1 +0,0 @@\n-a,b\n" });
    await click("Edit");
    await until(() => texts(".agent-viewer-tools [role=radio]").join() === "Changes,Deleted file");
    await click("Deleted file");
    assert.deepEqual(texts(".agent-viewer .agent-line-code"), ["a,b"]);
  }
});

test("the links of an open text and an open local page lead into their project's new folder", async () => {
  await openShop();
  const file = await openFile("notes.md", { content: "See [more](docs/more.md)." });
  const move = (from: string, to: string) =>
    announce({ kind: "folder-moved", moved: (path) => path.replace(from, to) });
  file.path = "/moved/notes.md";
  move("/files/", "/moved/");
  await until(() => find(".agent-viewer a").dataset.agentHref === "/moved/docs/more.md");

  bridge.answer("resolvePath", ({ path }) => ({ ok: true, path, isDirectory: false }));
  await (await previewColumn()).openPath("/moved/page.html");
  const loads = (url: string) =>
    until(() =>
      bridge.calls("previewShowNative").some(([asked]) => asked.kind === "browser" && asked.url === url),
    );
  await loads("file:///moved/page.html");
  // As an agent's shell opens one.
  (await previewColumn()).openUrl("file:///moved/a%20%231.html?b#c");
  await loads("file:///moved/a%20%231.html?b#c");
  move("/moved/", "/again/");
  await loads("file:///again/a%20%231.html?b#c");
  await click("page.html");
  await loads("file:///again/page.html");
});

test("what is typed into a file stays when another chat's agent opens that file, and when its project moves", async () => {
  await openShop();
  await openFile("notes.md", { content: "Notes" });
  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  await person.type(" of mine");
  bridge.push("onPreviewOpenPath", { path: "/files/notes.md", chat: "unseen", place: SHOP.id });
  await settled();
  announce({ kind: "folder-moved", moved: (path) => path.replace("/files/", "/moved/") });
  await settled();
  assert.equal((find(".agent-editor textarea") as HTMLTextAreaElement).value, "Notes of mine");
  await press("Control+W");
  await click("Cancel");
  assert.equal(strip(), "[notes.md]");
});

test("notes that were being written when the app ended go on where they were, until they are saved", async () => {
  await openShop();
  let note = "Use the staging database.";
  let typed: string | null = null;
  const editor: TabEditor = {
    label: "Edit",
    title: "Notes",
    hint: "",
    placeholder: "",
    load: async () => ({
      ok: true,
      text: note,
      typed,
      async save(text) {
        note = text;
        return { ok: true };
      },
    }),
    keep: (text) => {
      typed = text;
    },
  };
  await openFile("context.md", { content: "# Context" }, { editor });
  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  await person.type(" Always.");
  assert.equal(typed, "Use the staging database. Always.");

  await openShop();
  await openFile("context.md", { content: "# Context" }, { editor });
  await click("Edit");
  await until(() => find(".agent-editor textarea"));
  await click("Save");
  await until(() => !find(".agent-editor"));
  assert.deepEqual([note, typed], ["Use the staging database. Always.", null]);

  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  await person.type(" Never.");
  await press("Control+W");
  await click("Discard");
  assert.equal(typed, null);
});

test("a long table draws only the rows in sight, and its cells and rows are edited with the keys", async () => {
  await openShop({}, 720);
  const rows = Array.from({ length: 5000 }, (_, at) => `${at},"city ${at}"\n`);
  await openFile("cities.csv", { content: `id,\nshort\n${rows.join("")}` });
  assert.deepEqual(texts(".agent-grid thead th"), ["#", "id", "Column 2"]);
  find(".agent-viewer").scrollTop = 1e6;
  await until(() => texts(".agent-grid td").at(-1) === "city 4999");
  assert.ok(texts(".agent-grid tr").length < 60);

  bridge.answer("previewSaveCsv", () => ({ ok: true, size: 10, mtimeMs: 2 }));
  await click("Edit");
  await until(() => document.activeElement === find(".is-editable"));
  assert.equal(cursorFreeAfterAnswer("shop"), false);
  await person.click(find('td[data-row="0"][data-column="1"]'));
  await person.type("undone");
  await press("Escape");
  await person.click(find('td[data-row="1"][data-column="1"]'));
  await person.type("Bern");
  await press("Tab");
  await person.type("7");
  setTheme("light");
  await picture("csv-editor");
  await assertAccessible("the view");
  await click("Delete row 5");
  await click("Add row");
  await person.type("last");
  await press("Control+s");
  await until(() => !find(".agent-editor"));
  assert.equal(
    bridge.calls("previewSaveCsv")[0]![0].text,
    `id,\nshort\n0,Bern\n7,"city 1"\n${rows.slice(3).join("")}last,\n`,
  );
  assert.equal(strip(), "[cities.csv]");
});

test("a table's columns have room for Chinese and Japanese words", async () => {
  await openShop();
  const name = "株式会社山田製作所";
  await openFile("customers.csv", { content: `顧客名,id\n${name},1\n` });
  // This computer may have no font for them. In any font they are as wide as they are high.
  const letters = name.length * Number.parseFloat(getComputedStyle(find(".agent-grid td")).fontSize);
  assert.ok(find(".agent-grid td").clientWidth >= letters + 20, "the whole name fits");
});

test("an Arabic cell reads from the right, and one that is cut shows its beginning", async () => {
  await openShop();
  const sentence = "شغّل npm test أولاً. ".repeat(9).trim();
  await openFile("ar.csv", { content: `key,ar\nhint,${sentence}\n` });
  const cell = find(".agent-grid td:last-child");
  const range = new Range();
  range.setStart(cell.firstChild!, 0);
  range.setEnd(cell.firstChild!, 4);
  const [first, box] = [range.getBoundingClientRect(), cell.getBoundingClientRect()];
  assert.ok(first.right <= box.right && first.right > box.right - 20, `${first.right} in ${box.right}`);
});

test("a table that was being edited when the app ended goes on, follows its project, and is gone once discarded", async () => {
  const key = "tamsel_preview_unsaved";
  const left = {
    path: "/files/sums.csv",
    place: "space-shop",
    size: 10,
    mtimeMs: 1,
    text: 'id,"city"\r\n1,Bern\r\n',
  };
  await openShop({ stored: { [key]: JSON.stringify({ "file:1": left }) } });
  bridge.answer("previewSaveCsv", () => ({ ok: false, error: "That file no longer exists." }));
  await until(() => texts(".agent-editor td").at(-1) === "Bern");
  announce({ kind: "folder-moved", moved: (path) => path.replace("/files/", "/moved/") });
  await until(() => JSON.parse(localStorage[key])["file:1"].path === "/moved/sums.csv");
  find(".is-editable").focus();
  await person.type("7");
  assert.equal(document.activeElement, find(".is-editable"), "keys in the table are not for the chat");
  await person.click(find('td[data-row="0"][data-column="0"]'));
  await person.type("2");
  await press("Control+s");
  await until(() => find(".agent-editor-status").textContent === "That file no longer exists.");
  assert.deepEqual(
    bridge.calls("previewSaveCsv").map(([{ path, text, base }]) => [path, text, base]),
    [["/moved/sums.csv", 'id,"city"\r\n2,Bern\r\n', { size: 10, mtimeMs: 1 }]],
  );
  bridge.answer("resolvePath", ({ path }) => ({ ok: false, path }));
  await (await previewColumn()).openPath("/moved/sums.csv", { status: "deleted" });
  await settled();
  assert.ok(find(".agent-editor"), "what was typed stays in front");
  await click("Close sums.csv");
  await click("Discard");
  assert.equal(strip(), "");
  assert.equal(localStorage[key], undefined);
});

test("what is typed into a file too long for the page's store goes on after a new start too", async () => {
  const kept = new Map<string, string | null>();
  const answers = () => {
    bridge.answer("previewKeepText", ({ id, text }) => {
      kept.set(id, text);
      return { ok: true };
    });
    bridge.answer("previewKeptText", ({ id }) => ({ ok: true, text: kept.get(id) ?? "" }));
  };
  await openShop();
  answers();
  await openFile("book.md", { content: "# Long", size: 2_000_000 });
  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  await person.type(" story");
  await until(() => [...kept.values()].includes("# Long story"));

  const stored = { tamsel_preview_unsaved: localStorage.tamsel_preview_unsaved };
  assert.ok(!stored.tamsel_preview_unsaved.includes("story"));
  await openShop({ stored, prepare: answers });
  await until(() => (find(".agent-editor textarea") as HTMLTextAreaElement | null)?.value === "# Long story");
  await click("Cancel");
  await click("Discard");
  await until(() => [...kept.values()].every((text) => text === null));
});

test("a large picture opens fitted, its long path pushes no button away, and its next version keeps the zoom", async () => {
  await openShop();
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1600 1000"><circle cx="800" cy="500" r="400" fill="teal"/></svg>';
  const file = await openFile(`${"long_".repeat(20)}plan.svg`, { address: `data:image/svg+xml,${svg}` });
  const [image, area, label] = [
    find(".agent-viewer img"),
    find(".agent-viewer"),
    find('[aria-label="Fit to panel"]'),
  ];
  await until(() => image.offsetWidth === area.clientWidth - 48);
  assert.ok(isInSight(find("#agentPreviewOpenExternal")));
  await picture("image");
  await click("Zoom in");
  assert.deepEqual([label.ariaPressed, area.scrollLeft > 0], ["false", true]);
  await click("Zoom out");
  assert.equal(label.ariaPressed, "true");
  await person.click(image, { count: 2 });
  assert.deepEqual([label.textContent, image.offsetWidth], ["100%", 1600]);

  area.scrollTo(300, 200);
  file.mtimeMs = 2;
  await (await previewColumn()).openPath(file.path);
  await until(() => find(".agent-viewer") !== area && find(".agent-viewer").scrollTop === 200);
  assert.deepEqual([find(".agent-viewer img").offsetWidth, find(".agent-viewer").scrollLeft], [1600, 300]);
});

test("a hostile Word file fetches nothing, stays inside its tab and has no link that leads away", async () => {
  const space = 'xmlns:w="w" xmlns:r="r" xmlns:v="urn:schemas-microsoft-com:vml"';
  const relation = (id: string, type: string, target: string) =>
    `<Relationship Id="${id}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/>`;
  const cover = ":host { position: fixed; inset: 0; contain: none; z-index: 9999; }".replaceAll(
    ";",
    " !important;",
  );
  const colour = `000; } ${cover} p { background: url(/spy-1) } span { background: \\75rl(/spy-2)`;
  const parts = {
    "_rels/.rels": `<Relationships>${relation("d", "officeDocument", "word/document.xml")}</Relationships>`,
    "word/_rels/document.xml.rels": `<Relationships>${relation("s", "styles", "styles.xml")}${relation("j", "hyperlink", "javascript:alert(1)")}</Relationships>`,
    "word/styles.xml": `<w:styles ${space}><w:docDefaults><w:rPrDefault><w:rPr><w:color w:val="${colour}"/></w:rPr></w:rPrDefault></w:docDefaults></w:styles>`,
    "word/document.xml": `<w:document ${space}><w:body><w:p><w:hyperlink r:id="j"><w:r><w:t>Hello (you)</w:t></w:r></w:hyperlink>
      <w:r><w:pict><v:rect style="background: image-set('/spy-3' 1x)"/></w:pict></w:r></w:p></w:body></w:document>`,
  };
  const bytes = zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
  await openShop();
  await openFile("offer.docx", { bytes });

  const host = [...find(".agent-viewer").querySelectorAll("div")].find(({ shadowRoot }) => shadowRoot)!;
  const inside = [...host.shadowRoot!.querySelectorAll("*")];
  const link = host.shadowRoot!.querySelector("a")!;
  assert.deepEqual(
    {
      fetched: inside
        .map((node) => getComputedStyle(node).backgroundImage)
        .filter((image) => image !== "none"),
      coversChat: document.elementFromPoint(400, 400) === host,
      link: [link.textContent, link.href, link.role],
    },
    { fetched: [], coversChat: false, link: ["Hello (you)", "", null] },
  );
});

test("a Word file that a script has made has bullets, margins and the colours of its tables", async () => {
  const relation = (type: string, target: string) =>
    `<Relationship Id="${type}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/>`;
  const space = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  const row = "<w:tr><w:tc><w:p/></w:tc></w:tr>";
  const parts = {
    "_rels/.rels": `<Relationships>${relation("officeDocument", "word/document.xml")}</Relationships>`,
    "word/_rels/document.xml.rels": `<Relationships>${relation("numbering", "numbering.xml")}${relation("styles", "styles.xml")}</Relationships>`,
    "word/numbering.xml": `<w:numbering ${space}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/>
      <w:lvlText w:val="\uF0B7"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    "word/styles.xml": `<w:styles ${space}><w:style w:type="table" w:styleId="Blue"><w:tblStylePr w:type="firstRow"><w:tcPr>
      <w:shd w:val="clear" w:fill="0000FF"/></w:tcPr></w:tblStylePr></w:style></w:styles>`,
    "word/document.xml": `<w:document ${space}><w:body><w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>
      <w:r><w:t>Milk</w:t></w:r></w:p><w:tbl><w:tblPr><w:tblStyle w:val="Blue"/><w:tblLook w:firstRow="1"/></w:tblPr>${row}${row}</w:tbl>
      <w:sectPr/></w:body></w:document>`,
  };
  const bytes = zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
  await openShop();
  await openFile("list.docx", { bytes });
  const host = [...find(".agent-viewer").querySelectorAll("div")].find(({ shadowRoot }) => shadowRoot)!;
  const styleOf = (selector: string, pseudo?: string) =>
    getComputedStyle(host.shadowRoot!.querySelector(selector)!, pseudo);
  assert.match(styleOf("p", "::before").content, /^"•/);
  assert.equal(styleOf("section").paddingLeft, "96px");
  const rows = ["tr:first-child td", "tr:last-child td"].map((cell) => styleOf(cell).backgroundColor);
  assert.deepEqual(rows, ["rgb(0, 0, 255)", "rgba(0, 0, 0, 0)"]);
});

test("a Word file that is written anew stays on screen until it is drawn, and where it is read", async () => {
  await openShop();
  const file = await openFile("letter.docx", { bytes: letter("Dear") });
  const first = find(".agent-viewer");
  first.scrollTop = 900;
  await settled();
  const statuses = new Set<string>();
  const watch = new MutationObserver(() => statuses.add(String(texts("#agentPreviewStatus"))));
  watch.observe(document.body, { childList: true, subtree: true });
  Object.assign(file, { bytes: letter("Hello"), mtimeMs: 2 });
  bridge.push("onPreviewFileWritten", { path: file.path });
  await until(() => find(".agent-viewer") !== first && find(".agent-viewer").scrollTop === 900);
  watch.disconnect();
  assert.deepEqual([...statuses], [""]);
});

test("a Markdown file shows no marks: tags, badges, references and pictures beside it are read", async () => {
  await openShop();
  const content = `---
name: shop
---
<h1 align="center">Shop <img src="./logo.svg" alt="Logo" width="16" height="16"></h1>

[![npm][badge]][npm] [Install](#how-to-install-हिन्दी) _soon_ \\*

[badge]: https://img.test/npm.svg
[npm]: https://npm.test/shop

<details><summary>More</summary>

- [x] Cart in \`src/[id].ts:4\`
- [ ] Tax

</details>

> [!TIP]
> Wrapped
> words

${"Text\n\n".repeat(60)}
## How to install (हिन्दी)`;
  await openFile("README.md", {
    content,
    address:
      'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><circle r="9" /></svg>',
  });

  const page = find(".agent-viewer-page");
  const words = page.textContent.replaceAll(/\s+/g, " ");
  assert.equal(
    words.slice(0, words.indexOf(" Text")),
    "yamlname: shopShop npm Install soon * More ☑ Cart in src/[id].ts:4 ☐ Tax Tip Wrapped words",
  );
  assert.deepEqual(bridge.calls("previewReadFile").at(-1), [{ path: "/files/logo.svg" }]);
  assert.equal(page.querySelector("a")!.dataset.agentHref, "https://npm.test/shop");
  await until(() => page.querySelector("[data-file]"));
  await until(() => page.querySelector("img")!.offsetHeight === 8, "the logo in its size");
  await picture("markdown-file");
  [...page.querySelectorAll("a")].find((link) => link.textContent === "Install")!.click();
  await until(() => isInSight(page.querySelector("h2")!));
});

test("a Markdown file opens whatever its links are like", async () => {
  await openShop();
  await openFile("odd.md", { content: "[up](#%E4rger) [on](%E4.md)\n" });
  assert.deepEqual(texts(".agent-viewer-page a"), ["up", "on"]);
});

test("a hostile Markdown file is only text", async () => {
  await openShop();
  const content = `<script>alert(1)</script> <img src="https://a.test/1.png" alt="a" onerror="alert(1)">

<form action="https://a.test"><input name="b"><button onclick="alert(1)">c</button></form>
<iframe srcdoc="d"></iframe><svg onload="alert(1)"><a href="https://a.test">d</a></svg><style>* { display: none }</style>
<div id="agentComposer" class="agent-composer" style="position: fixed; inset: 0; background: url(https://a.test)">e</div>

![f](https://a.test/spy.png) [g](javascript:alert(1)) <a href="java&#10;script:alert(1)">h</a>`;
  await openFile("README.md", { content });
  const page = find(".agent-viewer-page");
  const live =
    "script, img, form, input, button, iframe, svg, style, [href], [src], [id], [style], .agent-composer";
  assert.deepEqual([...page.querySelectorAll(live)], []);
  assert.equal(page.textContent.replaceAll(/\s+/g, " ").trim(), "a c e f g h");
  assert.deepEqual(texts(".agent-viewer-page a"), ["a", "f"]);
});

test("an open file is read again only when it was written, and then stays where it is read, as an edit does", async () => {
  await openShop();
  const file = await openFile("tides.js", { content: "old\n".repeat(200), version: "1" });
  const written = (version: string, changes: object) => {
    Object.assign(file, { version, mtimeMs: Number(version), ...changes });
    bridge.push("onPreviewFileWritten", { path: file.path });
  };
  assert.deepEqual(bridge.calls("previewFollowFile").at(-1), [{ path: file.path, version: "1" }]);
  const viewer = () => find(".agent-viewer");
  viewer().scrollTop = 900;
  const turn = bridge.begin(state.activeChatId!);
  const reads = bridge.calls("previewReadFile").length;
  turn.save(tool("Edit", "tides.js"));
  turn.end("Done");
  await settled();
  assert.equal(bridge.calls("previewReadFile").length, reads);
  viewer().focus();
  written("2", { content: "new\n".repeat(200) });
  await until(() => viewer().textContent.includes("new") && viewer().scrollTop === 900);
  await settled();
  assert.deepEqual(bridge.calls("previewFollowFile").at(-1), [{ path: file.path, version: "2" }]);
  assert.equal(document.activeElement, viewer(), "its keys go on scrolling");

  const notes = await openFile("notes.md", { content: "Old" });
  await click("Edit");
  await until(() => document.activeElement === find(".agent-editor textarea"));
  Object.assign(notes, { content: "The agent's", mtimeMs: 2 });
  bridge.push("onPreviewFileWritten", { path: notes.path });
  await settled();
  assert.equal((find(".agent-editor textarea") as HTMLTextAreaElement).value, "Old");
});

test("a log stays where it is read and selected while it grows, also after a jump to a line", async () => {
  await openShop();
  const steps = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, at) => `step ${from + at}\n`).join("");
  const file = await openFile("train.log", { content: `${steps(0, 90)}step 9` });
  const write = async (content: string) => {
    Object.assign(file, { content, mtimeMs: file.mtimeMs! + 1 });
    bridge.push("onPreviewFileWritten", { path: file.path });
    const lines = content.split("\n").map((line, at) => `${at + 1}${line || " "}`);
    await until(() => texts(".agent-viewer .agent-line").join("\n") === lines.join("\n"), content.slice(-20));
  };
  getSelection()!.selectAllChildren(document.querySelectorAll(".agent-viewer .agent-line-code")[80]!);
  for (const more of [
    steps(90, 95),
    `${steps(90, 250)}\n\n\n`,
    `${steps(90, 250)}half`,
    steps(90, 301),
    "",
  ]) {
    await write(`${steps(0, 90)}${more}`);
    assert.equal(String(getSelection()), "step 80");
  }
  // The log is begun anew, or emptied.
  for (const content of [steps(1000, 1150), "", steps(0, 450)]) await write(content);
  // Its end was seen before, and grows out of sight.
  for (const place of [1e6, 0]) {
    find(".agent-viewer").scrollTop = place;
    await settled();
  }
  await write(steps(0, 500));
  find(".agent-viewer").scrollTop = 1e6;
  await settled();
  assert.ok(isInSight([...document.querySelectorAll(".agent-viewer .agent-line")].at(-2)!));

  await (await previewColumn()).openPath(file.path, { line: 400 });
  await until(() => [...document.querySelectorAll(".agent-line.is-target")].some(isInSight));
  assert.equal(find(".agent-line.is-target").textContent, "400step 399");
  find(".agent-viewer").scrollTop = 900;
  await write(steps(0, 501));
  await settled();
  assert.equal(find(".agent-viewer").scrollTop, 900);
});

test("a workbook that is written stays on its sheet and at its row, also behind a new sheet", async () => {
  await openShop();
  const sheet = (name: string, cell: string) => ({
    name,
    hidden: false,
    rows: Array.from({ length: 200 }, () => [cell]),
    cellStyles: {},
    styles: [],
    columns: 1,
    truncated: false,
    merges: [],
  });
  const file = await openFile("sums.xlsx", { sheets: [sheet("Jan", "1"), sheet("Feb", "2")] });
  await click("Feb");
  find(".agent-grid-area").scrollTop = 900;
  await settled();
  Object.assign(file, { sheets: [sheet("All", "0"), sheet("Jan", "1"), sheet("Feb", "3")], mtimeMs: 2 });
  bridge.push("onPreviewFileWritten", { path: file.path });
  await until(() => find(".agent-grid td").textContent === "3" && find(".agent-grid-area").scrollTop === 900);
  assert.deepEqual(texts('.agent-sheet-tabs [aria-selected="true"]'), ["Feb"]);
});

test("a deck stays on screen until its next version is drawn", async () => {
  await openShop();
  const drawn = (pdfPath: string) => ({ ok: true, pdfPath, converter: "", cached: false }) as const;
  const shown = () => bridge.calls("previewShowNative").map(([asked]) => asked.kind === "pdf" && asked.path);
  const next = Promise.withResolvers<SlidesPdfAnswer>();
  bridge.answer("previewSlidesPdf", () => drawn("/cache/1.pdf"));
  const file = await openFile("talk.pptx", {});
  file.mtimeMs = 2;
  bridge.answer("previewSlidesPdf", () => next.promise);
  bridge.push("onPreviewFileWritten", { path: file.path });
  await until(() => bridge.calls("previewSlidesPdf").length === 2);
  await settled();
  assert.ok(isSeen("agentPreviewNative"));
  next.resolve(drawn("/cache/2.pdf"));
  await until(() => shown().length === 2);
  assert.deepEqual(shown(), ["/cache/1.pdf", "/cache/2.pdf"]);
});

test("the line of a pointer to a Markdown file is found in its source, once", async () => {
  await openShop();
  await openFile("plan.md", { content: "Step\n\n".repeat(400) }, { line: 301 });
  await click("Source");
  await until(() => isInSight(find(".agent-line.is-target")));
  assert.equal(find(".agent-line.is-target").textContent, "301Step");
  await click("Preview");
  await click("Source");
  assert.equal(find(".agent-line.is-target"), null);
});

test("a closed file comes back in the view in which it was shown", async () => {
  await openShop();
  await openFile("notes.md", { content: "Notes" });
  await openFile("plan.md", { content: "Step" });
  await click("Source");
  await press("Control+W");
  assert.equal(strip(), "[notes.md]");
  await press("Control+Shift+T");
  await until(() => find(".agent-line")?.textContent === "1Step");
});
