/** Answers for the tests and the bench: one with a little of everything, and many that mean harm. */

const fenced = (language: string, code: string) => `\`\`\`${language}\n${code}\n\`\`\``;

export const LONG_ANSWER = `# Why the checkout is a cent off

The total is wrong because **tax is rounded per line** and then summed. With three items at €9.99 that loses a cent against the invoice, which rounds *once*. The rule is in \`cartTotal\`, and the [VAT guide](https://example.com/vat/rounding) asks for the invoice's way (see also https://example.com/issues/412).

## What I changed

1. **One function for both.** The cart and the invoice call \`totalInCents\`:
   - sums in whole cents, and rounds once at the end
   - applies discounts before tax, as the receipt already assumed
     - ~~percentages first~~ in the order they were entered
2. **A migration** that recomputes open carts. To try it:
   ${fenced("sh", `# against a copy of staging\nDATABASE_URL="$STAGING_COPY" npm run migrate -- --dry-run && echo 'nothing lost'`).replaceAll("\n", "\n   ")}
3. Tests for the carts that customers reported.

${fenced(
  "ts",
  `export function totalInCents(lines: Line[], taxRate: number): number {
  // Cents, so that nothing is rounded until the very end.
  const net = lines.filter((line) => !line.removed).reduce((sum, line) => sum + line.cents * line.count, 0) - discountFor(lines);

  if (net < 0) throw new RangeError("A cart can't cost less than nothing");
  return Math.round(net * (1 + taxRate));
}`,
)}

### Before and after

| Cart | Before | After | What the customer saw |
| --- | --- | --- | --- |
| 3 × \`MUG-01\` | €35.67 | €35.66 | One cent too much |
| 12 × \`PIN-07\` | €5.04 | €5.00 | **Four cents** too much, and a receipt that did not add up |
| 1 × \`TEE-22\` | €1,190.00 | €1,190.00 | Nothing wrong |

> Amounts shall be rounded once per invoice, never per line.
> Orders that were already paid keep their stored total.

> [!NOTE]
> The report in \`tools/audit.py\` had its own copy of the rule, so I changed that too.

${fenced(
  "python",
  `@cache
def drift(order: Order) -> int:
    """How many cents the old total was off."""
    return abs(order.total - total_in_cents(order.lines, 0.19)) if order.lines else None`,
)}

**To find the orders it touched:**

${fenced("sql", "SELECT id, total FROM orders\nWHERE status = 'open' AND total <> 0 -- paid ones stay\nORDER BY created_at LIMIT 50;")}

${fenced("diff", "@@ -12,3 +12,3 @@\n func Total(lines []Line) int {\n-\treturn sumRounded(lines)\n+\treturn round(sum(lines))\n }")}

${fenced("json", `{ "rounding": "half-up", "places": 2, "perLine": false }`)}

src/checkout
├── cart-total.ts
├── cart-total.test.ts
└── invoice.ts

---

## Before you continue

- Open carts change by up to four cents when the migration runs.
- Accounting should hear of it before the month closes.

#### Where it stands

- [x] Cart and invoice agree
- [x] All 48 tests pass
- [ ] Run the migration on staging`;

const MEGABYTE = 1_000_000;
const filled = (piece: string, length: number) => piece.repeat(Math.ceil(length / piece.length));
const numbered = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join("\n");

const UNCLOSED = [
  "*",
  "**a ",
  "* *a",
  "~~a~",
  "[",
  "![a",
  "[a](",
  "[a](<",
  "[a](b(",
  "$\\a",
  "<br ",
  "<http://a",
  "www.",
  "http://a.b)",
  "`a\n",
];

/** Words for which a careless rule of that language reads to the end again from every character. */
const SLOW_CODE = [
  ["css", "-a"],
  ["css", "a "],
  ["html", "< a="],
  ["html", " a="],
  ["yaml", " "],
  ["yaml", "["],
  ["js", "1"],
  ["js", "1,"],
  ["json", '"\\'],
  ["py", "'''\""],
  ["sh", "${"],
] as const;

/** Some are a megabyte. Others stay just within what is still read as Markdown, where they cost the most. */
export const HOSTILE_ANSWERS: [name: string, text: string][] = [
  ["a megabyte of one word", filled("a", MEGABYTE)],
  ["a megabyte of words", filled("some *words* ", MEGABYTE)],
  ["a megabyte of items", filled("- a\n", MEGABYTE)],
  ["a megabyte of code", fenced("js", filled("let a = 1;\n", MEGABYTE))],
  ["many code blocks", filled("```\na\n```\n", 50_000)],
  ["many tables", filled("a|b\n-|-\n\n", 50_000)],
  ["nested fences", numbered(190, (index) => `${"`".repeat(193 - index)}md`)],
  ["nested quotes", `${filled(">", 15_000)} deep`],
  ["nested lists", numbered(3000, (index) => `${" ".repeat(index * 2)}- level`)],
  ["lists in quotes in lists", numbered(190, (index) => `${"  > ".repeat(index)}- a`)],
  ["a wide table of empty rows", `${filled("a|", 6000)}\n${filled("-|", 6000)}\n${filled("|\n", 12_000)}`],
  ...UNCLOSED.map((mark): [string, string] => [
    `unclosed ${mark.trim()}`,
    `x ${mark.repeat(6000)}${filled("b", 120_000)}`,
  ]),
  ...["# a", "<br", "|", "+-", "**a:**", "- [ ]", "a|b\n-|-\n<br"].map((start): [string, string] => [
    `spaces after ${start}`,
    `${start}${filled(" ", 190_000)}x\n│\n│`,
  ]),
  ["an address of closing brackets", `http://a.b${filled(".)", 190_000)}`],
  ["a formula that never ends", `$${filled("\\a", 190_000)}`],
  ["digits", filled("1", 190_000)],
  ...SLOW_CODE.map(([language, piece]): [string, string] => [
    `${language} of "${piece}"`,
    `${fenced(language, `${filled(piece, 39_000)}z`)}\n`.repeat(2),
  ]),
  [
    "odd Unicode",
    filled(`\u202eabc\u0000\ud800 \u2028\ufeff👩‍👩‍👧 e${filled("\u0301", 200)} **\udc00**\r`, 50_000),
  ],
];
