import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import { h } from "../../../../design/elements.ts";
import { readComposer } from "../../model/chats/message-box.ts";
import { focusedPane } from "../../model/panes.ts";
import { becomes, drawn, openComposer } from "../composer.fixture.ts";

const attached = () => readComposer(focusedPane()).attachments.map(({ path }) => path);

test("a mark lands where it was made on the full picture, and outlasts a failed save", async () => {
  await openComposer();
  const blank = h("canvas", { width: 3000, height: 2000 });
  blank.getContext("2d")!.fillRect(0, 0, 3000, 2000);
  bridge.answer("captureScreenshot", () => ({ ok: true, path: "/drops/1-screenshot.png" }));
  bridge.answer("pictureAddress", () => ({ ok: true, url: blank.toDataURL() }));
  await person.press("Control+Shift+S");
  await until(() => drawn('.agent-capture [aria-label="Copy"]')?.disabled === false);
  await person.click(drawn(".agent-capture canvas"));
  await assertAccessible("the markup sheet");
  await person.press("Enter");
  await until(() => document.body.textContent.includes("Could not add the marked screenshot"));

  bridge.answer("saveDroppedFile", ({ name }) => ({ ok: true, path: `/drops/${name}` }));
  await person.press("Enter");
  await becomes(attached, ["/drops/screenshot-marked.png"]);
  const saved = await createImageBitmap(
    new Blob([new Uint8Array(bridge.calls("saveDroppedFile")[1]![0].bytes)]),
  );
  const pen = h("canvas").getContext("2d")!;
  pen.drawImage(saved, -1500, -1000);
  assert.deepEqual([saved.width, ...pen.getImageData(0, 0, 1, 1).data], [3000, 255, 59, 48, 255]);
});

test("the camera goes off after the photo, and when Escape ends the countdown", async () => {
  await openComposer();
  const streams: MediaStream[] = [];
  navigator.mediaDevices.getUserMedia = async () => {
    const scene = h("canvas");
    const pen = scene.getContext("2d")!;
    const stream = scene.captureStream();
    const film = () => {
      pen.fillRect(0, 0, 9, 9);
      if (stream.active) requestAnimationFrame(film);
    };
    film();
    streams.push(stream);
    return stream;
  };
  bridge.answer("saveDroppedFile", ({ name }) => ({ ok: true, path: `/drops/${name}` }));
  await person.press("Control+Shift+P");
  await until(() => streams.length === 1);
  await person.press("Escape");
  await person.press("Control+Shift+P");
  await becomes(attached, ["/drops/photo.jpg"]);
  assert.deepEqual(
    [streams.map(({ active }) => active), bridge.calls("saveDroppedFile").length],
    [[false, false], 1],
  );
});
