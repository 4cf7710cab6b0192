/**
 * The user's hand. Its keys and clicks are events of the page: a real key takes 4 ms on its way through the browser, and
 * would come at another moment in each run.
 */

/** "Enter", "Control+z" */
export function press(keys: string): void {
  const [key, isHeld] = [keys.split("+").at(-1)!, keys.startsWith("Control+")];
  const code = /^[a-z]$/.test(key) ? `Key${key.toUpperCase()}` : key;
  const options = { key, code, ctrlKey: isHeld, bubbles: true, cancelable: true };
  (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent("keydown", options));
}

/** Types where the caret is, once the first key has had its chance to move it. */
export function type(words: string): void {
  press(words[0]!);
  insert(words, "insertText");
}

function insert(text: string, inputType: string): void {
  const options = { inputType, data: text, bubbles: true, cancelable: true };
  if (document.activeElement?.dispatchEvent(new InputEvent("beforeinput", options)))
    document.execCommand("insertText", false, text);
}

export function click(element: HTMLElement): void {
  const send = (name: string, Kind: typeof MouseEvent = MouseEvent) =>
    element.dispatchEvent(new Kind(name, { detail: 1, bubbles: true, cancelable: true }));
  send("pointerdown", PointerEvent);
  if (send("mousedown")) element.focus();
  send("pointerup", PointerEvent);
  send("mouseup");
  send("click");
}

export function paste(content: string | File | DataTransfer): void {
  const data = content instanceof DataTransfer ? content : new DataTransfer();
  if (content instanceof File) data.items.add(content);
  if (typeof content === "string") data.setData("text/plain", content);
  press("Control+v");
  if (clipboardEvent("paste", data)) insert(data.getData("text/plain"), "insertFromPaste");
}

/** Cuts all that is in the box. */
export function cutAll(): DataTransfer {
  const data = new DataTransfer();
  press("Control+a");
  const box = document.activeElement as HTMLTextAreaElement;
  box.select();
  if (clipboardEvent("cut", data)) {
    data.setData("text/plain", box.value);
    box.dispatchEvent(new InputEvent("beforeinput", { inputType: "deleteByCut", bubbles: true }));
    document.execCommand("delete");
  }
  return data;
}

/** Returns whether the browser is to do it. */
function clipboardEvent(name: string, clipboardData: DataTransfer): boolean {
  const event = new ClipboardEvent(name, { clipboardData, bubbles: true, cancelable: true });
  return document.activeElement!.dispatchEvent(event);
}
