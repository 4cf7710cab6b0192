import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { test } from "node:test";
import { shellCommands } from "./shell-commands.ts";

const skip = process.platform === "win32" && "The lines are for a POSIX shell.";
/** A Mac's own bash is so old that it misreads some of the lines. */
const SHELL = process.platform === "darwin" ? "zsh" : "bash";
const PRINTS = `p() { printf '<%s>' "$@"; echo; }`;

test("a line is read as a shell reads it", { skip }, () => {
  for (const line of [
    "p a  'b c' \"d'e\" f\\ g",
    'p \'it\'\\\'\'s\' "a \\"b\\" \\\\ \\x" x"y"z',
    "p a; p b &&\n\n p c; ",
    "# Look around\n\np a\n  # Now b, then c\np b &&\n# c\np c\n# Done.",
    "p a # It's `b`; $c \\\np d;# e\np f #",
    // The quote seems to join the lines, and the shell has begun a comment.
    "p a #'\np b #'",
    "p a 2>&1; p b >/dev/null; p c 2> /dev/null",
    "p HEAD@{1} @{u} HEAD~2 a#b http://x/y#z",
    `p "$(cat <<'EOF'\nIt's (done) $x; \`y\` "z" \\\n\n# EO\nEOF\n)" b`,
    "p 'a\nb' \"c\nd\"",
    String.raw`p "\.ts$" "^(a|b$)" "a$|b$\|c" "$" "a\$" "b$\"c"`,
    "p \u{1f600}é '\u00a0'",
  ]) {
    const read = (shellCommands(line) ?? []).map(
      ({ words }) =>
        `${words
          .slice(1)
          .map((word) => `<${word}>`)
          .join("")}\n`,
    );
    const { stdout } = spawnSync(SHELL, ["-c", `${PRINTS}\n${line.replaceAll(">/dev/null", "")}`], {
      encoding: "utf8",
    });
    assert.equal(read.join("") || "refused", stdout, line);
  }
});

test("a line that a shell could read otherwise is not read at all", () => {
  for (const line of [
    "p $?",
    "p $'a'",
    "p \\\nb",
    "p a\r\ntouch x",
    "p\u00a0a",
    "p a 12>/dev/null",
    "p a |& sh",
    "p <<EOF\na\nEOF",
    "p `a`",
    'p "$(a)"',
    ...["$a", "$1", "$-", "$=a", "$~a", "$[1]", "$'a'", "$$"].map((text) => `p "${text}"`),
    `p "$(cat <<EOF\n$(a)\nEOF\n)"`,
    `p "$(cat <<'EOF'\na\nEOF\ntouch x\nEOF\n)"`,
    // For an old shell the text ends at the bracket.
    `p "$(cat <<'EOF'\n:) "; touch x; "\nEOF\n)"`,
    "p a &&",
    "; p",
    "p 'a",
    "",
  ])
    assert.equal(shellCommands(line), undefined, line);
});

test("what a shell puts something else in the place of is told", () => {
  const expands = (word: string) => shellCommands(`p ${word}`)?.[0]?.expands;
  for (const word of ["~", "a=~/b", "*.js", "a?", "[ab]", "{a,b}", "a{1..3}", "{-a", "=ls"])
    assert.equal(expands(word), true, word);
  for (const word of ["'*'", "\\~", '"{a,b}"', "HEAD^", "a~", "stash@{0}", "a=b"])
    assert.equal(expands(word), false, word);
});
