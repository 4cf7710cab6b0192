/**
 * A terminal without a window, for reading what a CLI shows. A menu that was drawn over is gone from its
 * screen, though not from the stream.
 */
import { Terminal } from "@xterm/headless";
import { SIGN_IN_SCREEN } from "../../../common/rules/clis/sign-in-output.ts";

export type EmulatedScreen = ReturnType<typeof openScreen>;

/** `onChange` is given the lines each time that a piece has been applied. */
export function openScreen(onChange: (lines: string[]) => void) {
  const terminal = new Terminal({ ...SIGN_IN_SCREEN, scrollback: 200, allowProposedApi: true });
  let isOpen = true;

  function read(): void {
    if (!isOpen) return;
    const { active } = terminal.buffer;
    onChange(
      Array.from({ length: active.length }, (_, at) => active.getLine(at)?.translateToString(true) ?? ""),
    );
  }

  return {
    write: (text: string) => terminal.write(text, read),
    close(): void {
      isOpen = false;
      terminal.dispose();
    },
  };
}
