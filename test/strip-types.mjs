/**
 * Removes the types from all sources at once, for the whole run. Node would do it in each test's process, where its parser
 * costs as much as the rest of a small test.
 */
import { globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { stripTypeScriptTypes } from "node:module";
import { dirname, join } from "node:path";

const root = join(import.meta.dirname, "..");
const [, , folder] = process.argv;

const begun = `${folder}-begun`;
for (const file of globSync("{scripts,src,stand-ins,test}/**/*.ts", { cwd: root })) {
  const plain = join(begun, file);
  mkdirSync(dirname(plain), { recursive: true });
  writeFileSync(plain, stripTypeScriptTypes(readFileSync(join(root, file), "utf8")));
}
renameSync(begun, folder);
