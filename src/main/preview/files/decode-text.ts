import { isUtf8 } from "node:buffer";

const { locale } = Intl.DateTimeFormat().resolvedOptions();

/** What spreadsheets and older programs write, by the languages of the computers that they run on. */
const OLDER_ENCODINGS: [encoding: string, languages: string][] = [
  ["windows-1250", "bs cs hr hu pl ro sk sl sq"],
  ["windows-1251", "be bg kk ky mk mn ru sr tg uk"],
  ["windows-1253", "el"],
  ["windows-1254", "az tr"],
  ["windows-1255", "he"],
  ["windows-1256", "ar fa ur"],
  ["windows-1257", "et lt lv"],
  ["windows-874", "th"],
  ["big5", "zh-Hant"],
  ["gb18030", "zh"],
  ["shift_jis", "ja"],
  ["euc-kr", "ko"],
];
const WESTERN = "windows-1252";
const BINARY_TEST_BYTES = 4096;
const SAMPLE_BYTES = 128 * 1024;

/** Null for what is no text. `isForeign` is a text in another encoding than UTF-8. */
export function decodeText(
  bytes: Uint8Array,
  language = locale,
): { text: string; isForeign: boolean } | null {
  const foreign = (encoding: string) => ({ text: new TextDecoder(encoding).decode(bytes), isForeign: true });
  // Notepad and PowerShell write this.
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return foreign("utf-16le");
  if (bytes.subarray(0, BINARY_TEST_BYTES).includes(0)) return null;
  // A byte order mark at the start is kept, because the user may edit the text and save it again.
  const utf8 = (part: Uint8Array) => new TextDecoder("utf-8", { ignoreBOM: true }).decode(part);
  if (isUtf8(bytes)) return { text: utf8(bytes), isForeign: false };
  // A log may be cut within a letter: in a line, or where it is still being written. Then all its other letters are whole,
  // while in another encoding few are.
  const sample = utf8(bytes.subarray(0, SAMPLE_BYTES));
  const count = (letters: RegExp) => sample.match(letters)?.length ?? 0;
  if (count(/[^\0-\x7F\uFFFD]/g) > count(/\uFFFD/g)) return { text: utf8(bytes), isForeign: true };
  const { language: spoken, script } = new Intl.Locale(language).maximize();
  const isSpoken = (tag: string) => tag === spoken || tag === `${spoken}-${script}`;
  const [encoding = WESTERN] = OLDER_ENCODINGS.find(([, tags]) => tags.split(" ").some(isSpoken)) ?? [];
  return foreign(encoding);
}
