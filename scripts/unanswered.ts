/** Lists what pages can ask for or tell, and nobody handles. */
import { operations } from "../src/common/contract/index.ts";
import { withApp } from "../test/app.ts";

const missing = await withApp(async ({ app }) => app.registry.unanswered());

const all = operations().filter(({ kind }) => kind === "request" || kind === "notice").length;
for (const { name } of missing) console.log(name);
console.log(`\n${missing.length} of ${all} operations have no handler.`);
process.exit(0);
