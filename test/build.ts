import { build } from "../scripts/build.ts";

let built: Promise<void> | undefined;

/** The test command has built the app already. A file that is run by hand builds it here, once. */
export async function provideBuild(): Promise<void> {
  if (process.env.TAMSEL_TEST_BUILD) return;
  built ??= build();
  await built;
}
