import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { scratchFolder } from "../../../../test/folders.ts";
import { git, made, repository } from "../../../../test/git.ts";
import { until } from "../../../../test/until.ts";
import { keepToSharesOf } from "../../base/files/network-paths.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { failedRun, type RunProgram } from "../../base/programs/run-program.ts";
import { createAgentShell } from "../../clis/index.ts";
import { createGit } from "../../projects/git.ts";
import { given } from "../../turns/agents.fixture.ts";
import { decodeText } from "./decode-text.ts";
import { createFiles } from "./files.ts";
import { followShownFile } from "./shown-file.ts";
import { createSlidesConverter } from "./slides.ts";
import { formatKind, numberText } from "./workbook/cell-text.ts";
import { readWorkbook } from "./workbook/xlsx-reader.ts";

/** Both were saved by LibreOffice. */
const [WORKBOOK, LETTER] = ["sales.xlsx", "letter.docx"].map((name) =>
  readFileSync(join(import.meta.dirname, "../../../../test/files", name)),
) as [Buffer, Buffer];
const SHEET = "xl/worksheets/sheet1.xml";

const withPart = (zip: Buffer, name: string, part: Uint8Array) =>
  Buffer.from(zipSync({ ...unzipSync(zip), [name]: part }));

/** The zip's directory says that the part unpacks to this size. */
function claiming(zip: Buffer, name: string, size: number): Buffer {
  const copy = Buffer.from(zip);
  copy.writeUInt32LE(size, copy.lastIndexOf(name) - 22);
  return copy;
}

/** The packed part is large enough for its claim to be believed. */
const swollen = (zip: Buffer, name: string) =>
  claiming(withPart(zip, name, randomBytes(400_000)), name, 300_000_000);

function filesFor(t: TestContext) {
  const folder = scratchFolder(t);
  const host = hostIn(folder);
  const shell = createAgentShell({ env: host.env });
  const put = (name: string, content: string | Buffer) => {
    writeFileSync(join(folder, name), content);
    return join(folder, name);
  };
  return { folder, put, ...createFiles(host, { shell, git: createGit(shell) }) };
}

test("a file comes with its own changes only, also when it is deleted with its folder", async (t) => {
  const { folder, put, read } = filesFor(t);
  made(repository(folder), "old");
  for (const name of ["[id].tsx", "i.tsx", "old/a.ts"]) put(name, "a\n");
  git(folder, "add", "-A");
  git(folder, "commit", "-m", "More");
  put("i.tsx", "other\n");
  rmSync(join(folder, "old"), { recursive: true });

  assert.deepEqual(given(await read(put("[id].tsx", "own\n"))).diff.match(/^\+\w+/gm), ["+own"]);
  const deleted = given(await read(join(folder, "old/a.ts")));
  assert.deepEqual([deleted.missing, deleted.diff.endsWith("-a\n")], [true, true]);
  assert.equal(given(await read(put("zero.txt", "a\0"))).kind, "unsupported");
});

test("what can't be shown ends in a sentence", async (t) => {
  const { folder, put, read } = filesFor(t);
  const bomb = withPart(WORKBOOK, SHEET, strToU8(`<worksheet>${" ".repeat(2_000_000)}</worksheet>`));
  const cases: [path: string, error: RegExp][] = [
    [join(folder, "none.md"), /no longer exists/],
    [made(folder, "folder.md"), /not a file/],
    [put("large.md", Buffer.alloc(8 * 1024 * 1024 + 1)), /This 9 MB file is over the 8 MB preview limit/],
    [put("cut.xlsx", WORKBOOK.subarray(0, 3000)), /not a valid Excel workbook/],
    [put("locked.xlsx", Buffer.from("d0cf11e0a1b11ae100", "hex")), /password-protected/],
    [put("bomb.xlsx", swollen(WORKBOOK, SHEET)), /workbook is too large to preview once unpacked/],
    [put("lying.xlsx", claiming(bomb, SHEET, 100)), /workbook is damaged/],
    [put("cut.docx", LETTER.subarray(0, 3000)), /could not be read as a Word document/],
    [put("bomb.docx", swollen(LETTER, "word/document.xml")), /document is too large/],
    [
      put("dense.docx", withPart(LETTER, "word/body.bin", strToU8("<p/>".repeat(600_000)))),
      /document is too large/,
    ],
  ];
  for (const [path, error] of cases) {
    const answer = await read(path);
    assert.match(answer.ok ? "shown" : answer.error, error, path);
  }
  keepToSharesOf(() => []);
  t.after(() => keepToSharesOf(null));
  const elsewhere = await read(`/${put("there.md", "")}`);
  assert.match(elsewhere.ok ? "shown" : elsewhere.error, /on a network share/);
});

test("a real workbook shows its dates, percentages, hours, formulas, colours, merged cells and sheets", async (t) => {
  const { put, read } = filesFor(t);
  const sheets = given(await read(put("sales.xlsx", WORKBOOK))).sheets!;
  const { rows, merges, styles, cellStyles, truncated } = sheets[0]!;
  assert.deepEqual(
    sheets.map(({ name, hidden }) => `${name}${hidden ? " (hidden)" : ""}`),
    ["Sales", "Notes", "Secret (hidden)"],
  );
  assert.deepEqual(
    [rows[0]![0], rows[1], rows[2], truncated],
    ["Sales & hours", ["Zürich", "2024-02-29", "12.3%"], ["", "36:30", "0.3"], false],
  );
  assert.deepEqual(merges, [
    { top: 0, left: 0, bottom: 0, right: 2 },
    { top: 1, left: 0, bottom: 2, right: 0 },
  ]);
  assert.deepEqual(styles[cellStyles[0]![0]!], { background: "#2F5597", color: "#FFFFFF" });
});

test("a stray cell far off the sheet costs no rows or columns", () => {
  const cell = (at: string) =>
    `<x:c r="${at}" t="inlineStr"><x:is><x:r><x:t>a</x:t></x:r><x:rPh><x:t>b</x:t></x:rPh></x:is></x:c>`;
  const xml = `<x:worksheet><x:row r="2">${cell("B2")}${cell("XFD2")}</x:row><x:row r="1048576">${cell("A1048576")}</x:row></x:worksheet>`;
  const { rows, columns, truncated } = given(readWorkbook(withPart(WORKBOOK, SHEET, strToU8(xml))))
    .sheets[0]!;
  assert.deepEqual([rows, columns, truncated], [[[], ["", "a"]], 16_384, true]);
});

test("a formula that no program has calculated stands there itself", () => {
  const cells = ["<f>SUM(A1:A2)</f><v/>", "<f>1-1</f><v>0</v>", "<f>1+1</f><v>2</v>", "<f>A1&amp;B1</f>"].map(
    (inner) => `<c>${inner}</c>`,
  );
  const xml = `<worksheet><row>${cells.join("")}<c t="str"><f>IF(A1,"","x")</f><v></v></c></row></worksheet>`;
  const made = withPart(WORKBOOK, SHEET, strToU8(xml));
  const book = "xl/workbook.xml";
  const waiting = strToU8(strFromU8(unzipSync(made)[book]!).replace("<calcPr", '<calcPr fullCalcOnLoad="1"'));
  const rowsOf = (zip: Buffer) => given(readWorkbook(zip)).sheets[0]!.rows[0];
  assert.deepEqual(rowsOf(made), ["=SUM(A1:A2)", "0", "2", "=A1&B1"]);
  assert.deepEqual(rowsOf(withPart(made, book, waiting)), ["=SUM(A1:A2)", "=1-1", "2", "=A1&B1"]);
});

test("a number is shown as its format's kind asks", () => {
  const cases = [
    ["59", "yyyy-mm-dd", "1900-02-28"],
    ["60", "mmm yy", "1900-02-29"],
    ["61", "d", "1900-03-01"],
    ["45000.75", "d", "2023-03-15 18:00"],
    ["-1", "d", "-1"],
    [String(1 / 86_400), "mm:ss", "00:00:01"],
    ["1234.5", '[Red]#,##0 "days"', "1,235 days"],
    ["123", "00000", "00123"],
    ["12500000", '0.0,,"M"', "12.5M"],
    ["3", '"Q"0', "Q3"],
    ["1234.5", "_-* #,##0.00 [$€-407]_-", "1,234.50 €"],
    ["0.256", "0.0%", "25.6%"],
    ["7", "broken [", "7"],
    ["1e21", "0.00E+00", "1.00E+21"],
    ["1e300", "d", "1e300"],
  ] as const;
  for (const [raw, format, shown] of cases) assert.equal(numberText(raw, formatKind(format), false), shown);
  assert.equal(numberText("0", "date", true), "1904-01-01");
});

test("a save replaces only the version that was read, through a link and with the file's rights", async (t) => {
  const { folder, put, read, save } = filesFor(t);
  const real = put("real.csv", "a\n");
  const path = join(folder, "link.csv");
  chmodSync(real, 0o664);
  symlinkSync(real, path);
  const { size, mtimeMs = 0 } = given(await read(path));
  const edit = { path, text: "mine\n", base: { size, mtimeMs } };
  put("real.csv", "the agent's\n");

  assert.partialDeepStrictEqual(await save("csv", edit), { ok: false, code: "changed" });
  assert.equal(readFileSync(real, "utf8"), "the agent's\n");
  given(await save("csv", { ...edit, force: true }));
  assert.deepEqual(
    [readFileSync(real, "utf8"), lstatSync(path).isSymbolicLink(), statSync(real).mode & 0o777],
    ["mine\n", true, 0o664],
  );
  assert.equal((await save("markdown", { ...edit, force: true })).ok, false);
  assert.equal((await save("csv", { ...edit, path: join(folder, "new.csv"), force: true })).ok, false);

  const long = put(`${"計画".repeat(41)}.csv`, "a\n");
  given(await save("csv", { path: long, text: "b\n", base: statSync(long) }));
  assert.equal(readFileSync(long, "utf8"), "b\n");
  rmSync(long);

  const foreign = put("latin.csv", Buffer.from("Zürich", "latin1"));
  assert.deepEqual(
    [given(await read(foreign)).content, given(await read(foreign)).notUtf8],
    ["Zürich", true],
  );
  assert.equal((await save("csv", { path: foreign, text: "x", base: statSync(foreign) })).ok, false);
  assert.deepEqual(
    readdirSync(folder)
      .filter((name) => /csv/.test(name))
      .sort(),
    ["latin.csv", "link.csv", "real.csv"],
  );
});

test("a deck is converted once from a copy, and a failure is a sentence that is not kept", async (t) => {
  const { folder, put } = filesFor(t);
  const decks: string[] = [];
  let program = "";
  let works = false;
  const run: RunProgram = async ({ args }) => {
    decks.push(args.at(-1)!);
    if (works) writeFileSync(join(args.at(-2)!, "deck.pdf"), "%PDF");
    return works ? { ok: true, code: 0, stdout: "", stderr: "" } : failedRun("Segmentation fault");
  };
  const { toPdf } = createSlidesConverter({
    ...hostIn(folder),
    os: "linux",
    cacheDir: join(folder, "cache"),
    findProgram: () => program,
    run,
  });
  const deck = put("deck.pptx", LETTER);

  assert.partialDeepStrictEqual(await toPdf(deck), { code: "no_converter" });
  program = "/usr/bin/soffice";
  assert.partialDeepStrictEqual(await toPdf(put("cut.pptx", LETTER.subarray(0, 3000))), {
    code: "not_a_deck",
  });
  assert.partialDeepStrictEqual(await toPdf(deck), { code: "failed", detail: "Segmentation fault" });
  works = true;
  const [first] = await Promise.all([toPdf(deck), toPdf(deck)]);
  assert.deepEqual(await toPdf(deck), {
    ok: true,
    pdfPath: given(first).pdfPath,
    converter: "",
    cached: true,
  });
  assert.deepEqual([decks.length, decks.includes(deck)], [2, false]);
});

test("a text in an older encoding is read as the computer's language writes it, and one that is cut as UTF-8", () => {
  const cases: [bytes: number[], language: string, text: string][] = [
    [[0xd5, 0xeb, 0xe5, 0xe1], "ru", "Хлеб"],
    [[0x93, 0xfa, 0x96, 0x7b], "ja", "日本"],
    [[0xa4, 0xa4, 0xa4, 0xe5], "zh-TW", "中文"],
    [[0xd6, 0xd0, 0xce, 0xc4], "zh-CN", "中文"],
    [[0x80, 0x20, 0xdf], "de", "€ ß"],
    [[0xff, 0xfe, 0x42, 0x00, 0x72, 0x00], "de", "Br"],
    [[...Buffer.from("日志 ü").subarray(0, -1)], "zh", "日志 \uFFFD"],
  ];
  for (const [bytes, language, text] of cases)
    assert.deepEqual(decodeText(Uint8Array.from(bytes), language), { text, isForeign: true });
});

test("the file on show is told of when it or its last commit is another, and not when others are written", async (t) => {
  const { folder, put, read } = filesFor(t);
  repository(folder);
  const path = put("notes.txt", "second\n");
  let told = 0;
  const follow = followShownFile(() => told++);
  t.after(() => follow(null));
  const show = async () => follow({ path, version: (await read(path)).version! });
  const changes: [string, () => unknown][] = [
    ["written", () => put("notes.txt", "third\n")],
    ["replaced", () => renameSync(put("new.txt", "fourth\n"), path)],
    ["committed", () => git(folder, "commit", "-am", "Second")],
    ["deleted", () => rmSync(path)],
  ];
  for (const [how, change] of changes) {
    await show();
    told = 0;
    put("other.txt", how);
    await read(path);
    git(folder, "status");
    await setTimeout(900);
    assert.equal(told, 0);
    change();
    await until(() => told > 0, how);
  }
  put("notes.txt", "");
  await show();
  told = 0;
  const log = setInterval(() => appendFileSync(path, "a line\n"), 20);
  await until(() => told > 0, "a log that never rests").finally(() => clearInterval(log));
  await show();
  put("notes.txt", "while another was in front\n");
  told = 0;
  follow({ path, version: "none" });
  await until(() => told === 1);
});
