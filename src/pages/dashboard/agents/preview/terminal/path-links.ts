/** Paths that an agent prints are links: to the preview, and with Ctrl or Command held to the file's usual app. */
import type { IBuffer, IBufferCellPosition, ILink, Terminal } from "@xterm/xterm";
import { pathsPrintedIn } from "../../../../../common/rules/answers/file-names.ts";
import { commandHeld } from "../../../../shared/key-presses.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../../model/notes.ts";
import { previewColumn } from "../../model/preview/column.ts";

export function linkPaths(terminal: Terminal, id: string): void {
  terminal.registerLinkProvider({
    provideLinks(row, show) {
      const { text, places } = lineAround(terminal.buffer.active, row - 1);
      const links = pathsPrintedIn(text).map(({ path, at }): ILink => {
        const range = { start: places[at]!, end: places[at + path.length - 1]! };
        return { text: path, range, activate: (event) => void openPrinted(id, path, event) };
      });
      show(links.filter(({ range }) => range.start.y <= row && row <= range.end.y));
    },
  });
}

/** A path may be broken by the width, and a wide letter takes two columns. */
function lineAround(buffer: IBuffer, row: number) {
  let text = "";
  const places: IBufferCellPosition[] = [];
  let top = row;
  while (buffer.getLine(top)?.isWrapped) top--;
  for (let y = top; y === top || buffer.getLine(y)?.isWrapped; y++) {
    const line = buffer.getLine(y);
    for (let x = 0; x < (line?.length ?? 0); x++) {
      const cell = line!.getCell(x)!;
      if (cell.getWidth() === 0) continue;
      const letter = cell.getChars() || " ";
      text += letter;
      for (let unit = 0; unit < letter.length; unit++) places.push({ x: x + 1, y: y + 1 });
    }
  }
  return { text, places };
}

async function openPrinted(id: string, written: string, event: MouseEvent): Promise<void> {
  const found = await answerOf(window.zpAgent.resolvePath({ id, path: written }));
  if (!found.ok) return flashNote(`No file at ${written}`, "error");
  if (!commandHeld(event) || found.isDirectory) return void (await previewColumn()).openPath(found.path);
  const opened = await answerOf<{ ok: boolean; error?: string | null }>(window.zpAgent.openPath(found.path));
  if (!opened.ok) flashNote(opened.error ?? "", "error");
}
