/**
 * A browser without a display has a clipboard of its own. A page of the host, the only one that may read it, carries what is
 * copied there out to the system's clipboard, and what the user pastes in.
 */
import type { Pasted } from "../../../common/contract/records/web-view.ts";
import type { Session } from "../devtools.ts";
import { runScript } from "../own-page.ts";

/** No server stands behind it, so no other page can have this origin. */
export const CLIPBOARD_ORIGIN = "https://clipboard.tamsel.invalid";

export interface InnerClipboard {
  write(pasted: Pasted): Promise<void>;
}

/** The change that follows a paste is no copy. */
const SCRIPT = `
  let pasting = false;
  let held = "";
  navigator.clipboard.addEventListener("clipboardchange", async () => {
    if (pasting) return void (pasting = false);
    const [item] = await navigator.clipboard.read();
    const read = (type) => item?.types.includes(type) ? item.getType(type) : new Blob();
    held = await (await read("text/plain")).text();
    const png = held ? "" : (await (await read("image/png")).bytes()).toBase64();
    copied(JSON.stringify({ text: held, png }));
  });
  globalThis.paste = async ({ text, html, png }) => {
    // What was copied here is pasted with all that the page put beside its text.
    if (text && text === held) return;
    const parts = { "text/plain": text };
    if (html) parts["text/html"] = html;
    if (png) parts["image/png"] = new Blob([Uint8Array.fromBase64(png)], { type: "image/png" });
    pasting = true;
    held = "";
    await navigator.clipboard.write([new ClipboardItem(parts)]);
  };
`;

export async function openInnerClipboard(
  session: Session,
  copied: (content: { text: string; png: string }) => void,
): Promise<InnerClipboard> {
  session.on("Runtime.bindingCalled", ({ payload }) => copied(JSON.parse(payload)));
  session.on("Fetch.requestPaused", ({ requestId }) => {
    const responseHeaders = [{ name: "content-type", value: "text/html" }];
    const answer = { requestId, responseCode: 200, responseHeaders, body: btoa("<!doctype html>") };
    session.send("Fetch.fulfillRequest", answer).catch(() => {});
  });
  await Promise.all([
    // The clipboard serves only a page that has the keyboard.
    session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: "copied" }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: SCRIPT }),
    session.send("Fetch.enable"),
    session.send("Runtime.runIfWaitingForDebugger"),
  ]);
  await session.send("Page.navigate", { url: CLIPBOARD_ORIGIN });
  return { write: async (pasted) => void (await runScript(session, `paste(${JSON.stringify(pasted)})`)) };
}
