import { assert, test } from "../../../../../../test/pages/harness.ts";
import { CODE_HIGHLIGHT_MAX, codeTokens, languageForPath } from "./code-tokens.ts";

const marked = (code: string, language: string) =>
  codeTokens(code, language)
    .map(({ kind, text }) => (kind ? `${kind}«${text}»` : text))
    .join("");

test("each family colours by its own rules, and loses no character", () => {
  for (const [language, wanted] of [
    ["ts", 'kw«for» format def str«"a\\"b»\nnum«0x1F» 2px str«`a\nb`» com«/* c\n*/» com«// d»'],
    ["SQL", "kw«SELECT» num«NULL», kw«Null» kw«from» t com«-- a»"],
    ["python", "kw«@a.b» num«None» none kw«self» str«f'''a\n'b'''» com«# c»"],
    ["sh", "a#b flag«--force» a-b var«$HOME» var«$?» punc«&&» str«'a\\'» com«# c»"],
    ["chart", 'punc«{»key«"a"» punc«:» str«"b"»punc«,» num«1.5e3»punc«}»'],
    ["yaml", "key«[a]»\n  - key«b.c»: http://d#e com«# f»\nkey«g» = num«true»"],
    ["css", "a::b { key«margin-top»: num«-1.5rem» num«#fff» }"],
    ["html", 'tag«<a» attr«data-b»=str«"c"»tag«>» d=e com«<!-- f -->»tag«</a>»'],
    ["c++", "kw«#include» kw«struct» function"],
    ["diff", "meta«--- a\n»meta«@@ b\n»del«-c\n» d\nadd«+e»"],
    ["tsx", "<p>Don't {x}'s <b>y</b>'s</p>; kw«const» y = str«'a'»; <br /> / num«2»"],
    ["js", "s.split(str«/['\"/]/g», num«2») / b / str«'c'»; kw«return» str«/it's/»"],
    ["rust", "kw«fn» f<'a>(x: &'a str, c: char) { c == str«'\\''» || c == str«'\"'» } com«// d»"],
    ["rs", 'kw«let» s: &\'static str = str«r#"a "b" c"#»; kw«break» \'outer;'],
    ["go", "a := str«`it's\n\"b`»; r := str«'c'»"],
    ["cpp", "kw«using» n = num«1»'num«000»;"],
    ["html", "tag«<a>»it's 5\" widetag«</a>» com«<!-- b -->»"],
    ["constructor", "if 1 'a'"],
  ] as const) {
    const code = wanted.replaceAll(/(?:kw|str|num|com|flag|var|punc|key|tag|attr|meta|del|add)«|»/g, "");
    assert.equal(marked(code, language), wanted, language);
  }
});

test("a block over the limit stays plain, unless it is a diff", () => {
  const kindOf = (length: number, language: string) =>
    codeTokens("+1".padEnd(length), language).map(({ kind }) => kind);
  assert.deepEqual(kindOf(CODE_HIGHLIGHT_MAX, "js"), ["", "num", ""]);
  assert.deepEqual(kindOf(CODE_HIGHLIGHT_MAX + 1, "js"), [""]);
  assert.deepEqual(kindOf(CODE_HIGHLIGHT_MAX + 1, "patch"), ["add"]);
});

test("a file is coloured by its extension, when that is a fence word", () => {
  const paths = ["src/db/Query.SQL", "a.c++", "fix.patch", "notes.txt", "app.js/Makefile"];
  assert.deepEqual(paths.map(languageForPath), ["sql", "c++", "patch", "", ""]);
});
