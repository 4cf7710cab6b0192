/** Turns a deck into a PDF with a slide program of the user's. The program only ever sees a copy. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import {
  copyFile,
  mkdir,
  mkdtemp,
  open,
  readdir,
  realpath,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, win32 } from "node:path";
import { pathToFileURL } from "node:url";
import type { SlidesConverter, SlidesPdfAnswer } from "../../../common/contract/records/preview.ts";
import { extension } from "../../../common/rules/preview/file-kinds.ts";
import type { Host } from "../../base/host.ts";
import { reasonOf } from "../../base/page-registry.ts";
import { type Program, type RunProgram, runProgram } from "../../base/programs/run-program.ts";
import { hasZipEnd, OLE_MAGIC, ZIP_END_BYTES, ZIP_MAGIC } from "./office-files.ts";

const CONVERT_TIMEOUT_MS = 120_000;
const MAX_CACHED = 24;
const MAX_DETAIL_CHARS = 500;
/**
 * A LibreOffice that is newer than the one in its settings tests for seconds how it draws. It never notes its version
 * when it has only converted something, and would do so for each deck.
 *
 * A deck may link to pictures and sheets, and whoever sent it would learn that it was opened. One setting blocks only some
 * of these links, so the others go to a proxy where nobody listens.
 */
const LIBREOFFICE_SETTINGS = `<oor:items xmlns:oor="http://openoffice.org/2001/registry">
  <item oor:path="/org.openoffice.Setup/Product"><prop oor:name="ooSetupLastVersion"><value>99.9</value></prop></item>
  <item oor:path="/org.openoffice.Office.Common/Security/Scripting">
    <prop oor:name="BlockUntrustedRefererLinks"><value>true</value></prop>
  </item>
  <item oor:path="/org.openoffice.Inet/Settings">
    <prop oor:name="ooInetProxyType"><value>2</value></prop>
    <prop oor:name="ooInetNoProxy"><value></value></prop>
    <prop oor:name="ooInetHTTPProxyName"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetHTTPProxyPort"><value>9</value></prop>
    <prop oor:name="ooInetHTTPSProxyName"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetHTTPSProxyPort"><value>9</value></prop>
  </item>
</oor:items>`;
const NAMES = { libreoffice: "LibreOffice", keynote: "Keynote" };
/** The two paths are its arguments, and never part of its text. */
const KEYNOTE_SCRIPT = `on run argv
  set deckFile to POSIX file (item 1 of argv)
  set pdfFile to POSIX file (item 2 of argv)
  set wasRunning to application id "com.apple.iWork.Keynote" is running
  set failure to missing value
  with timeout of 110 seconds
    tell application id "com.apple.iWork.Keynote"
      try
        set deck to open deckFile
        try
          export deck to pdfFile as PDF with properties {PDF image quality:Best}
        on error errorText number errorNumber
          set failure to {errorText, errorNumber}
        end try
        close deck saving no
      on error errorText number errorNumber
        if failure is missing value then set failure to {errorText, errorNumber}
      end try
      if not wasRunning then quit saving no
    end tell
  end timeout
  if failure is not missing value then error (item 1 of failure) number (item 2 of failure)
end run`;

interface Needs extends Pick<Host, "clock" | "home" | "env" | "os"> {
  cacheDir: string;
  /** On the user's PATH; empty when there is none. */
  findProgram(name: string): string;
  run?: RunProgram;
}

interface Converter {
  name: SlidesConverter;
  program(deck: string, folder: string): Program;
}

type Failure = Extract<SlidesPdfAnswer, { ok: false }>;

export function createSlidesConverter({
  clock,
  home,
  env,
  os,
  cacheDir,
  findProgram,
  run = runProgram,
}: Needs) {
  const converting = new Map<string, Promise<SlidesPdfAnswer>>();
  const quitting = new AbortController();
  /** One at a time: LibreOffice's profile admits one run, and Keynote is one app. */
  let queue: Promise<unknown> = Promise.resolve();
  const profile = join(cacheDir, "libreoffice-profile");
  const macApps = (name: string) =>
    os === "darwin" ? ["/", home].map((top) => join(top, "Applications", name)) : [];

  function converters(): Converter[] {
    const { ProgramFiles = "C:\\Program Files", LOCALAPPDATA } = env;
    const onWindows = [ProgramFiles, env["ProgramFiles(x86)"], LOCALAPPDATA && `${LOCALAPPDATA}\\Programs`]
      .filter((folder) => folder)
      .map((folder) => win32.join(folder!, "LibreOffice", "program", "soffice.exe"));
    const places = os === "win32" ? onWindows : macApps("LibreOffice.app/Contents/MacOS/soffice");
    const command = places.find((place) => existsSync(place)) || findProgram("soffice");
    // Without a profile of its own, a LibreOffice that is open would take the job over and write nothing.
    const ownProfile = `-env:UserInstallation=${pathToFileURL(profile)}`;
    const quietly = [ownProfile, "--headless", "--norestore", "--nologo", "--convert-to", "pdf"];
    const libreOffice: Converter = {
      name: "libreoffice",
      program: (deck, folder) => ({ command, args: [...quietly, "--outdir", folder, deck] }),
    };
    const keynote: Converter = {
      name: "keynote",
      program: (deck, folder) => ({
        command: "/usr/bin/osascript",
        args: ["-e", KEYNOTE_SCRIPT, deck, join(folder, "deck.pdf")],
      }),
    };
    const hasKeynote = macApps("Keynote.app").some((place) => existsSync(place));
    return [...(command ? [libreOffice] : []), ...(hasKeynote ? [keynote] : [])];
  }

  /** Never rejects. A failure is not kept, so opening the deck again tries again. */
  async function toPdf(given: string): Promise<SlidesPdfAnswer> {
    const path = await realpath(given).catch(() => "");
    const facts = await stat(path).catch(() => null);
    if (!facts) return failure("missing", "That deck no longer exists.");
    if (!facts.isFile()) return failure("not_file", "That path is not a file.");
    if (!(await looksLikeDeck(path, facts.size).catch(() => false)))
      return failure(
        "not_a_deck",
        "This file is not a complete PowerPoint deck. It may be damaged, or still being written.",
      );

    const key = createHash("sha256").update([path, facts.size, facts.mtimeMs].join("\0")).digest("hex");
    const pdfPath = join(cacheDir, `${key.slice(0, 32)}.pdf`);
    if (await sizeOf(pdfPath)) {
      await utimes(pdfPath, new Date(), new Date()).catch(() => {});
      return { ok: true, pdfPath, converter: "", cached: true };
    }
    const job =
      converting.get(key) ??
      queue
        .then(() => convert(path, pdfPath))
        .catch((error) => failure("failed", reasonOf(error) || "The slides could not be drawn."))
        .finally(() => converting.delete(key));
    if (!converting.has(key)) queue = job;
    converting.set(key, job);
    return job;
  }

  async function convert(source: string, pdfPath: string): Promise<SlidesPdfAnswer> {
    let last = failure(
      "no_converter",
      os === "darwin"
        ? "Slides are drawn by Keynote or LibreOffice, and neither is installed. Keynote is free in the App Store."
        : "Slides are drawn by LibreOffice, which is not installed. It is free at https://www.libreoffice.org/download/.",
    );
    const folder = await mkdtemp(join(tmpdir(), "tamsel-slides-"));
    const deck = join(folder, `deck.${extension(source)}`);
    try {
      await copyFile(source, deck);
      await mkdir(join(profile, "user"), { recursive: true });
      await writeFile(join(profile, "user", "registrymodifications.xcu"), LIBREOFFICE_SETTINGS);
      for (const converter of converters()) {
        const failed = await runOne(converter, deck, folder);
        if (failed) {
          last = { ...failed, converter: converter.name };
          continue;
        }
        await copyFile(join(folder, "deck.pdf"), `${pdfPath}.part`);
        await rename(`${pdfPath}.part`, pdfPath);
        await prune(cacheDir, pdfPath);
        return { ok: true, pdfPath, converter: converter.name, cached: false };
      }
      return last;
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  async function runOne({ name, program }: Converter, deck: string, folder: string): Promise<Failure | null> {
    const deadline = clock.steady() + CONVERT_TIMEOUT_MS;
    const limits = { timeoutMs: CONVERT_TIMEOUT_MS, clock, signal: quitting.signal };
    const { ok, stdout, stderr } = await run({ ...program(deck, folder), env }, limits);
    if (ok)
      return (await sizeOf(join(folder, "deck.pdf")))
        ? null
        : failure("failed", "The slide app finished but wrote no PDF.");
    const printed = `${stderr}\n${stdout}`;
    if (clock.steady() >= deadline || printed.includes("(-1712)"))
      return failure("timeout", `${NAMES[name]} took more than two minutes to draw the slides.`);
    if (name === "keynote" && /\(-1743\)|not authori[sz]ed to send Apple events/i.test(printed))
      return failure(
        "not_allowed",
        "Tamsel is not allowed to use Keynote. Turn on Keynote for Tamsel in Privacy & Security, Automation, then open the deck again.",
      );
    const error = `${NAMES[name]} could not open this deck. The file may be damaged, or not a real PowerPoint file.`;
    return { ...failure("failed", error), detail: printed.trim().slice(0, MAX_DETAIL_CHARS) };
  }

  return {
    toPdf,
    preferred: (): SlidesConverter | "" => converters()[0]?.name ?? "",
    stop: () => quitting.abort(),
  };
}

const failure = (code: Failure["code"], error: string): Failure => ({ ok: false, code, error });

const sizeOf = async (path: string) => (await stat(path).catch(() => null))?.size ?? 0;

/** Keynote meets a damaged deck with an alert that waits for a click. */
async function looksLikeDeck(path: string, size: number): Promise<boolean> {
  await using file = await open(path);
  const part = async (from: number, length: number) =>
    (await file.read(Buffer.alloc(length), 0, length, from)).buffer;
  const magic = extension(path) === "ppt" ? OLE_MAGIC : ZIP_MAGIC;
  if (!magic.equals(await part(0, magic.length))) return false;
  return magic === OLE_MAGIC || hasZipEnd(await part(Math.max(0, size - ZIP_END_BYTES), ZIP_END_BYTES));
}

/** Keeps only the PDFs that were shown last. A PDF's time is that of its last showing. */
async function prune(cacheDir: string, newest: string): Promise<void> {
  const paths = (await readdir(cacheDir))
    .filter((name) => name.endsWith(".pdf"))
    .map((name) => join(cacheDir, name));
  const dated = await Promise.all(
    paths.map(async (path) => ({ path, at: (await stat(path).catch(() => null))?.mtimeMs ?? 0 })),
  );
  for (const { path } of dated.sort((one, other) => other.at - one.at).slice(MAX_CACHED))
    if (path !== newest) await rm(path, { force: true });
}
