import { assert, test } from "../../../../../../test/pages/harness.ts";
import { renderMarkdown } from "./blocks.ts";

Object.assign(window, { zpAgent: { resolvePath: async () => ({ ok: false }) } });

/** The drawn blocks in short: `ul(li(a) li(b))`. */
function outline(node: Node): string {
  const inside = () => [...node.childNodes].map(outline).join("");
  if (node instanceof Text) return node.data;
  if (node instanceof SVGElement) return "";
  if (!(node instanceof HTMLElement)) return inside();
  const { localName, classList, dataset } = node;
  if (classList.contains("agent-md-frame")) return outline(node.querySelector("pre, table")!);
  if (classList.contains("agent-md-art")) return `art(${inside()})`;
  if (classList.contains("agent-md-alert")) return `${classList[1]?.slice(3)}(${inside()})`;
  if (localName === "pre") return `pre:${dataset.language ?? ""}(${node.textContent})`;
  if (["span", "div", "thead", "tbody"].includes(localName)) return inside();
  const detail = dataset.agentHref ?? dataset.align ?? node.getAttribute("start");
  return `${localName}${detail ? `:${detail}` : ""}(${inside()})`;
}

function drawsAs(name: string, cases: [text: string, outline: string][]): void {
  test(name, () => {
    for (const [text, wanted] of cases)
      assert.equal(outline(renderMarkdown(text, "/w/shop")), wanted, JSON.stringify(text));
  });
}

drawsAs("paragraphs, headings, rules and pictures", [
  ["a\r\n    b\r\n\r\n\r\nc", "p(a\n    b)p(c)"],
  ["# A ##\n##### C#\n####### b\n#c", "h1(A)h4(C#)p(####### b\n#c)"],
  ["a\n---\nb\n===\n***\n- - -", "p(a)hr()p(b\n===)hr()hr()"],
  ["**Next steps:**\n\na\n\n**Or**:\n- b", "h4(Next steps)p(a)h4(Or)ul(li(b))"],
  ["**Note:**\na\n**Risks:**", "p(strong(Note:)\na\nstrong(Risks:))"],
  ["src\n├── *a*\n└── b", "art(src\n├── *a*\n└── b)"],
  ["+--+\n|a |\n+--+", "art(+--+\n|a |\n+--+)"],
  ["a │ b\nc │ d\n\n| a |\n| b |", "p(a │ b\nc │ d)p(| a |\n| b |)"],
]);

drawsAs("fences", [
  ["a\n```SQL\n# b\n\n\tc\n```js\nd", "p(a)pre:SQL(# b\n\n\tc)p(d)"],
  ["````md\n```js\na\n```\n````\nb", "pre:md(```js\na\n```)p(b)"],
  ["     ```\n      a\n     ```", "pre:( a)"],
  ["```chart\n{}\n\nb\n``", "pre:chart({}\n\nb)"],
  ["```py\n    ```\n```\na", "pre:py(    ```)p(a)"],
  [
    '```Choices\n[{"title":"A","detail":"b","recommended":true},"C"]\n```',
    "ol(li(1strong(A)Recommendedb)li(2strong(C)))",
  ],
  ["```choices\nnone\n```", "pre:choices(none)"],
  ["~~~\na\n~~~", "p(~~~\na\n~~~)"],
  ["```npm start``` runs it.\n\na", "p(code(npm start) runs it.)p(a)"],
]);

drawsAs("lists", [
  ["- a\n\n\n- b\n* c\n1. d\n2. e\n- f\ng", "ul(li(a)li(b))ul(li(c))ol(li(d)li(e))ul(li(f))p(g)"],
  ["2. a\n\t- b\n\t\t- c\n1234567890. d", "ol:2(li(p(a)ul(li(p(b)ul(li(c))))))p(1234567890. d)"],
  ["1. a\n   - b\n     - c\n   - d\n2. e", "ol(li(p(a)ul(li(p(b)ul(li(c)))li(d)))li(e))"],
  ["1. a\n```\nb\n```\n2. c\n3. d\n\ne\n\n10) f", "ol(li(a))pre:(b)ol:2(li(c)li(d))p(e)ol:10(li(f))"],
  ["- [x] a\n- [ ] b\n- [y] c", "ul(li(☑ a)li(☐ b)li([y] c))"],
  ["- a\n  ```py\n  b\n\n\n  c\n  ```\n- d", "ul(li(p(a)pre:py(b\n\n\nc))li(d))"],
  ["1. a\n   ```\n- b\n   ```\n\nc", "ol(li(p(a)pre:(- b)))p(c)"],
  ["- ```sh\n  a\n  ```\n\nb", "ul(li(pre:sh(a)))p(b)"],
]);

drawsAs("quotes, alerts and the box of risks", [
  ["> a\n>\n>> b\nc", "blockquote(p(a)blockquote(p(b)))p(c)"],
  ["> ```\n> a\n> ```", "blockquote(pre:(a))"],
  [">\n> [!note] a\n> [!TIP]\n\n> [!CAUTION]\n> b", "note(Notep(a\n[!TIP]))caution(Cautionp(b))"],
  ["> [!DANGER]\n> a", "blockquote(p([!DANGER]\na))"],
  ["## **Things to Keep in mind:**\n\n- a\n\nb", "warning(Things to Keep in mindul(li(a)))p(b)"],
  ["- **Caveats:**\n  1. a", "ul(li(warning(Caveatsol(li(a)))))"],
  ["# Risks\na\n- b\n# Limitation\n- c", "h1(Risks)p(a)ul(li(b))h1(Limitation)ul(li(c))"],
]);

drawsAs("tables", [
  [
    "a\n# b|c\n-|:-:\nd|\ne|f|g\n> h|i",
    "p(a)table(tr(th(# b)th:center(c))tr(td(d)td:center())tr(td(e)td:center(f | g)))blockquote(p(h|i))",
  ],
  [
    "a|b\n-|-\nc|`string | null`|\nd|e||",
    "table(tr(th(a)th(b))tr(td(c)td(code(string | null)))tr(td(d)td(e)))",
  ],
  ["a|b\n-|-\n`c`<br>d|12 ms\ne", "table(tr(th(a)th:right(b))tr(td(code(c)br()d)td:right(12 ms)))p(e)"],
  ["|a|\n|---|", "p(|a|\n|---|)"],
]);

drawsAs("marks within a line", [
  ["**a `b` *c* d** ~~e~~ ***f***", "p(strong(a code(b) em(c) d) del(e) em(strong(f)))"],
  ["*This is **not** needed.* **a *b***", "p(em(This is strong(not) needed.) strong(a em(b)))"],
  ["**`src/**/*.ts`** `` `date` `` ``` `` ```", "p(strong(code(src/**/*.ts)) code(`date`) code(``))"],
  ["src/**/*.ts and test/**/*.ts", "p(src/**/*.ts and test/**/*.ts)"],
  ["\\*not\\* snake\\_case C:\\new", "p(*not* snake_case C:\\new)"],
  ["`**a**` _b_ __c__ <b class='*'>*d*</b> **e", "p(code(**a**) _b_ __c__ <b class='*'>em(d)</b> **e)"],
  ["2 * 3 * 4, ** a **, *a **b* c", "p(2 * 3 * 4, ** a **, *a *em(b) c)"],
  ["**Note:**the *a\nb*", "p(strong(Note:)the em(a\nb))"],
  ["请看**「重要」**的**设置：**然后", "p(请看strong(「重要」)的strong(设置：)然后)"],
  ["$a \\ge \\text{b}$, $x^2 \\le 1$, $5 or $6", "p(a ≥ b, $x^2 \\le 1$, $5 or $6)"],
]);

drawsAs("links", [
  ["(see https://a.b/c).", "p((see a:https://a.b/c(https://a.b/c)).)"],
  ["www.a.b/c_(d), then", "p(a:www.a.b/c_(d)(www.a.b/c_(d)), then)"],
  [
    "http://localhost:80 http://host me@www.a.b",
    "p(a:http://localhost:80(http://localhost:80) http://host me@www.a.b)",
  ],
  ["<http://host>", "p(a:http://host(http://host))"],
  [
    "打开http://localhost:3000，然后“https://a.cn/文档”。见（www.a.b）",
    "p(打开a:http://localhost:3000(http://localhost:3000)，然后“a:https://a.cn/文档(https://a.cn/文档)”。见（a:www.a.b(www.a.b)）)",
  ],
  ["[`www.a.b` https://c.d](https://e.f/g_(h))", "p(a:https://e.f/g_(h)(code(www.a.b) https://c.d))"],
  ['[*a](b.c "d") [e [f]](g.h) i[j](k l)*', "p(a:b.c(*a) a:g.h(e [f]) i[j](k l)*)"],
  ["![](<https://a.b/c d.png>)", "p(a:https://a.b/c d.png(https://a.b/c d.png))"],
  ["[![a](b.svg)](https://c.d) [[e](f.g)](h.i)", "p(a:https://c.d(a) [a:f.g(e)](h.i))"],
  ["[a](mailto:b@c.d) [e](src/f.ts:12)", "p(a:mailto:b@c.d(a) a:src/f.ts:12(e))"],
  ["`https://a.b` `curl https://a.b`", "p(code:https://a.b(https://a.b) code(curl https://a.b))"],
]);
