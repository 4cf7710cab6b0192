/** The file of a store that is read once and held in memory: `{version: 1, <field>: {...}}`, for its owner only. */
import { type Fields, fieldsOf, isFields } from "../../../common/rules/loose-json.ts";
import type { ReportError } from "../reporting.ts";
import { readJsonFile, refusalIn, setAside, writeWhole, writeWholeAside } from "./whole-file.ts";

export interface StoreFile {
  /**
   * Empty when there is no file. One that is damaged or from a newer version is reported and moved aside. One that the
   * system refuses is only reported, and nothing is written over it before it could be read.
   */
  read(): Fields;
  /** Whether the last read was refused. */
  isRefused(): boolean;
  /** A failure is reported and answered, not thrown: what is in memory stays in force. */
  write(content: object): boolean;
  /** The same for what changes at every key press: the main process isn't held up. Two must not overlap. */
  writeAside(content: object): Promise<boolean>;
}

export interface StoreFileOptions {
  /** Empty for a store that lives in memory only. */
  file: string;
  field: string;
  report: ReportError;
  /** Each write waits for the disk. */
  flush?: boolean;
}

const VERSION = 1;

export function openStoreFile({ file, field, report, flush }: StoreFileOptions): StoreFile {
  let holdsUnread = false;
  let refusal: Error | undefined;

  /** Moves a damaged file aside before a write. Throws if the system refused to read it: it may be sound. */
  function makeWay(): void {
    if (refusal) throw refusal;
    if (holdsUnread) setAside(file);
    holdsUnread = false;
  }

  function attempt(work: () => void): boolean {
    try {
      makeWay();
      work();
      return true;
    } catch (error) {
      report("store-file", error);
      return false;
    }
  }

  const textWith = (content: object) => JSON.stringify({ version: VERSION, [field]: content }, null, 2);

  return {
    read() {
      const found = file ? readJsonFile(file) : undefined;
      refusal = found && refusalIn(found);
      if (refusal) report("store-file", refusal);
      if (!found || refusal || found.state === "missing") return {};
      const { version, [field]: content } = fieldsOf(found.state === "read" && found.value);
      if (Number(version) === VERSION && isFields(content)) return content;

      holdsUnread = true;
      // The parser's own message would quote the file, which may hold secrets.
      attempt(() => report("store-file", new Error(`${file} could not be read and was moved aside.`)));
      return {};
    },

    isRefused: () => refusal !== undefined,

    write: (content) =>
      !file || attempt(() => writeWhole(file, textWith(content), { ownerOnly: true, flush })),

    async writeAside(content) {
      try {
        makeWay();
        if (file) await writeWholeAside(file, textWith(content), { flush });
        return true;
      } catch (error) {
        report("store-file", error);
        return false;
      }
    },
  };
}
