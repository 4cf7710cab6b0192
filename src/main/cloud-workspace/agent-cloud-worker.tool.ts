import { readFileSync } from "node:fs";
import { toolScript } from "../base/tool-scripts.ts";
import { CloudWorker } from "./workspace-server.ts";

let worker: CloudWorker | undefined;
try {
  const config: unknown = JSON.parse(readFileSync(process.argv[2] ?? "", "utf8"));
  worker = new CloudWorker(config, (runner) => toolScript(import.meta.dirname, `agent-cloud-${runner}`));
  for (const signal of ["SIGTERM", "SIGINT"])
    process.on(signal, () => worker?.close().then(() => process.exit(0)));
  console.log(`Tamsel cloud worker ready on loopback port ${await worker.listen()}.`);
} catch {
  // The reason may quote the configuration, which holds the keys.
  console.error("The Tamsel cloud worker could not start.");
  process.exitCode = 1;
  await worker?.close();
}
