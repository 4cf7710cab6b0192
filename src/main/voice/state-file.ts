/** A small JSON record of the voice agent's own. It is read anew each time, because several parts write some of them. */

import { type Fields, isFields } from "../../common/rules/loose-json.ts";
import { readJsonFile, refusalIn, setAside, writeWhole } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";

export interface StateFile {
  /** Empty when there is none. */
  read(): Fields;
  /** Throws when the disk refuses it, or when a file that can't be read is in the way and can't be moved. */
  write(value: object): void;
}

export function openStateFile(file: string, report: ReportError): StateFile {
  /** Null for what holds no record. Throws while the system refuses the file. */
  function found(): Fields | null {
    const content = readJsonFile(file);
    const refusal = refusalIn(content);
    if (refusal) throw refusal;
    if (content.state === "missing") return {};
    return content.state === "read" && isFields(content.value) ? content.value : null;
  }

  function keepAside(): void {
    // The parser's own message would quote the file.
    report("voice", new Error(`${file} could not be read, and is now ${setAside(file)}.`));
  }

  return {
    read() {
      try {
        const content = found();
        if (content) return content;
        keepAside();
      } catch (error) {
        report("voice", error);
      }
      return {};
    },
    write(value) {
      if (!found()) keepAside();
      writeWhole(file, JSON.stringify(value), { ownerOnly: true });
    },
  };
}
