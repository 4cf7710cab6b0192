/** Lists the operations that pages can call and nobody answers yet, so that the distance stays visible. */
import { operations } from "../src/contract/index.ts";
import { withApp } from "../test/app.ts";

const missing = await withApp(async ({ app }) => app.registry.unanswered());

const requests = operations().filter((operation) => operation.kind === "request").length;
for (const { name } of missing) console.log(name);
console.log(`\n${missing.length} of ${requests} operations are not answered yet.`);
process.exit(0);
