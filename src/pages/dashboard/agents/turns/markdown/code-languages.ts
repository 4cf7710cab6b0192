/**
 * The families of languages and their colouring rules. Every rule is tried at every position, so one that reads far and
 * then fails must first make sure that it stands at the start of its word: else a long word costs its length squared.
 */

export type TokenKind =
  | ""
  | "key"
  | "str"
  | "num"
  | "punc"
  | "com"
  | "var"
  | "flag"
  | "kw"
  | "tag"
  | "attr"
  | "meta"
  | "add"
  | "del";

type Rule = [kind: TokenKind, sticky: RegExp];

export interface CodeFamily {
  fenceWords: ReadonlySet<string>;
  /** The first that matches wins. */
  rules: Rule[];
  keywords?: ReadonlySet<string>;
  /** Keywords count in capitals too. */
  anyCase?: true;
}

const words = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

export const CODE_LITERALS = words("true false null undefined None True False nil NULL TRUE FALSE NaN");

/** A string that lacks its closing quote ends with its line. */
const DOUBLE_QUOTED: Rule = ["str", /"(?:[^"\\\n]|\\.)*"?/y];
const STRINGS: Rule[] = [DOUBLE_QUOTED, ["str", /'(?:[^'\\\n]|\\.)*'?/y]];
/** Where text stands between the code, a quote behind a word opens nothing: "Don't", `{name}'s`, `</b>'s`, `27" wide`. */
const STRINGS_BESIDE_TEXT: Rule[] = [["", /["'](?<=(?:[\p{L}\d}]|<\/[\w.]{0,40}>).)/uy], ...STRINGS];
const NUMBER: Rule = ["num", /(?<![\w$])(?:0x[\da-f]+|\d[\d_]*(?:\.\d+)?(?:e[+-]?\d+)?)(?![\w$])/iy];
const SLASH_COMMENT: Rule = ["com", /\/\/.*/y];
const BLOCK_COMMENT: Rule = ["com", /\/\*.*?(?:\*\/|$)/sy];
const HASH_COMMENT: Rule = ["com", /(?<!\S)#.*/y];

const C_KEYWORDS =
  words(`abstract async await break case catch class const continue default defer do else enum export extends extension
  fn for func go guard if impl import in interface internal let loop match mod mut namespace new override package private
  protected pub public return self static struct super switch this throw throws trait try type typedef union unsafe use
  using var void where while yield`);

/** The languages that look like C differ in what a quote means. */
const cRules = (...strings: Rule[]): Rule[] => [
  SLASH_COMMENT,
  BLOCK_COMMENT,
  ["kw", /#[a-z]+\b/y],
  ...strings,
  NUMBER,
];

const FAMILIES: Record<string, CodeFamily> = {
  json: {
    fenceWords: words("json jsonc json5 geojson chart"),
    rules: [["key", /"(?:[^"\\\n]|\\.)*"(?=\s*:)/y], ...STRINGS, NUMBER, ["punc", /[{}[\],:]/y]],
  },
  shell: {
    fenceWords: words("sh bash zsh shell console terminal fish"),
    rules: [
      HASH_COMMENT,
      ["str", /'[^'\n]*'?/y],
      DOUBLE_QUOTED,
      ["var", /\$(?:\{[^}\n]*\}?|\w+|[@*#?!$-])/y],
      ["flag", /(?<=\s)--?[a-z][\w-]*/iy],
      ["punc", /&&|\|\|?|;/y],
      NUMBER,
    ],
    keywords: words(
      "if then else elif fi for in do done while until case esac function return local export source sudo exit",
    ),
  },
  js: {
    fenceWords: words("js javascript jsx mjs cjs ts typescript tsx node"),
    rules: [
      SLASH_COMMENT,
      BLOCK_COMMENT,
      ["str", /`(?:[^`\\]|\\.)*`?/sy],
      // A slash begins a pattern where a value is due, and not in `<br />`.
      [
        "str",
        /\/(?![/*>])(?<=(?:^|[=(,:;[!&|?{]|=>|\breturn)[ \t]{0,8}\/)(?:[^\\/[\n]|\\.|\[(?:[^\]\\\n]|\\.){0,200}\]){1,400}\/[a-z]*/my,
      ],
      ...STRINGS_BESIDE_TEXT,
      NUMBER,
    ],
    keywords:
      words(`async await break case catch class const continue debugger default delete do else export extends
      finally for from function if import in instanceof interface let new of return static super switch this throw try
      type typeof var void while yield enum implements private protected public readonly as`),
  },
  py: {
    fenceWords: words("py python python3"),
    rules: [
      ["com", /#.*/y],
      ["str", /[rbfu]{0,2}("""|''').*?(?:\1|$)/isy],
      ...STRINGS,
      ["kw", /@[\w.]+/y],
      NUMBER,
    ],
    keywords:
      words(`and as assert async await break class continue def del elif else except finally for from global if
      import in is lambda nonlocal not or pass raise return try while with yield match case self`),
  },
  c: {
    fenceWords: words("swift java kotlin kt c h cpp c++ hpp cs csharp php dart scala objc"),
    rules: cRules(...STRINGS_BESIDE_TEXT),
    keywords: C_KEYWORDS,
  },
  go: {
    fenceWords: words("go golang"),
    rules: cRules(["str", /`[^`]*`?/y], ...STRINGS),
    keywords: C_KEYWORDS,
  },
  rust: {
    fenceWords: words("rust rs"),
    rules: cRules(
      ["str", /(?<!\w)b?r(#*)".*?(?:"\1|$)/sy],
      DOUBLE_QUOTED,
      ["str", /'(?:[^'\\\n]|\\.[^'\n]*)'/uy],
      // What is left is a lifetime or a label, such as 'static.
      ["", /'\w*/y],
    ),
    keywords: C_KEYWORDS,
  },
  sql: {
    fenceWords: words("sql psql mysql sqlite"),
    rules: [["com", /--.*/y], BLOCK_COMMENT, ...STRINGS, NUMBER],
    keywords:
      words(`select from where and or not insert into values update set delete create table index view drop alter
      add join left right inner outer on group by order having limit offset as distinct union all case when then else end
      primary key references default null is in like between exists`),
    anyCase: true,
  },
  yaml: {
    fenceWords: words("yaml yml toml ini env dotenv"),
    rules: [
      HASH_COMMENT,
      ["key", /(?=\S)(?<=^[ \t]*(?:- )?)[\w.$-]+(?=[ \t]*[:=](?!\S))/my],
      ["key", /(?=\[)(?<=^[ \t]*)\[[^\]\n]*\]/my],
      ...STRINGS,
      NUMBER,
    ],
  },
  css: {
    fenceWords: words("css scss less"),
    rules: [
      BLOCK_COMMENT,
      ...STRINGS,
      ["num", /#[\da-f]{3,8}\b/iy],
      ["key", /(?<![\w-])[\w-]+(?=\s*:[^:])/y],
      ["num", /-?\d+(?:\.\d+)?(?:px|em|rem|%|vh|vw|ms|s|deg|fr|ch)?/y],
    ],
  },
  html: {
    fenceWords: words("html xml svg plist vue"),
    rules: [
      ["com", /<!--.*?(?:-->|$)/sy],
      ["tag", /<\/?[\w:-]+|\/?>/y],
      ["attr", /(?<=\s)(?=[\w:-]+=)(?<=<[^>\n]{0,400})[\w:-]+/y],
      ...STRINGS_BESIDE_TEXT,
    ],
  },
};

export function familyOf(fenceWord: string): CodeFamily | undefined {
  return Object.values(FAMILIES).find(({ fenceWords }) => fenceWords.has(fenceWord.toLowerCase()));
}
