import { codeBlockNode, codeIn } from "./code-block.ts";

/** Returns null for data that it can't use, which is then shown as code. */
export type DrawFence = (data: string) => HTMLElement | null;

/** A fence whose drawing is loaded when the first one is met. When that fails, it shows as code. */
export function lazyFence(word: string, load: () => Promise<DrawFence>): DrawFence & { prepare(): void } {
  let draw: DrawFence | undefined;
  let isAsked = false;

  return Object.assign(drawOrWait, { prepare });

  function drawOrWait(data: string): HTMLElement | null {
    if (draw) return draw(data);
    prepare();
    const code = codeBlockNode(data, word);
    code.dataset.waitingFence = word;
    return code;
  }

  function prepare(): void {
    if (isAsked) return;
    isAsked = true;
    load().then(drawWaiting, (error) => {
      drawWaiting(() => null);
      reportError(error);
    });
  }

  // The blocks are looked up in the page, because an answer that still arrives may have patched them into other nodes.
  function drawWaiting(loaded: DrawFence): void {
    draw = loaded;
    for (const code of document.querySelectorAll<HTMLElement>(`[data-waiting-fence="${word}"]`)) {
      const drawn = loaded(codeIn(code)[0]!.textContent);
      if (drawn) code.replaceWith(drawn);
      else delete code.dataset.waitingFence;
    }
  }
}
