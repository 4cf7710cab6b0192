import { extname, join } from "node:path";

/**
 * The file for `new Worker` or `fork`, where `<name>.ts` lies beside the caller and its name ends in "-worker". It is the source
 * when the sources run, and what the build made of it when the build runs.
 */
export function workerFile(caller: ImportMeta, name: `${string}-worker`): string {
  return join(caller.dirname, name + extname(caller.filename));
}
