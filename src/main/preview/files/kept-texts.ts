/** What is being typed into long files, for which the page's store has no room. */
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Answer, Done } from "../../../common/contract/answers.ts";
import { writeWholeAside } from "../../base/files/whole-file.ts";

export function createKeptTexts(folder: string) {
  /** Each write waits for the one before it. */
  let lastWrite: Promise<unknown> = Promise.resolve();
  const fileOf = (id: string) => join(folder, `${id.replaceAll(/[^\w-]/g, "-")}.txt`);

  return {
    async keep(id: string, text: string | null): Promise<Done> {
      const write = () =>
        text === null ? rm(fileOf(id), { force: true }) : writeWholeAside(fileOf(id), text);
      const written = lastWrite.then(write);
      lastWrite = written.catch(() => {});
      await written;
      return { ok: true };
    },
    async read(id: string): Promise<Answer<{ text: string }>> {
      await lastWrite;
      return { ok: true, text: await readFile(fileOf(id), "utf8") };
    },
  };
}
