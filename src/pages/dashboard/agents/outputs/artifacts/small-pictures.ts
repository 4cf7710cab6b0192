/** The pictures of the grid's cards. A photograph takes 50 MB once it is decoded, so a card is given a small copy. */
import { h } from "../../../../design/elements.ts";

const [MAX_WIDTH, MAX_HEIGHT] = [320, 200];
const MAX_HELD = 128;
/** How near to the view a card gets its picture, which is then there when the card comes into sight. */
const AHEAD = "200px";

/** A card that waits for its picture. */
interface Waiting {
  /** Names the file and its version. */
  key: string;
  /** The address of the full picture; empty for none. */
  find(): Promise<string>;
  /** Gets a data URL, or "" when there is no picture. */
  show(src: string): void;
}

/** Makes one picture after the other, for cards in sight only. */
export function createSmallPictures() {
  const made = new Map<string, string>();
  const waiting = new WeakMap<Element, Waiting>();
  const inSight = new Set<Element>();
  let isAtWork = false;

  const sight = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) inSight[isIntersecting ? "add" : "delete"](target);
      if (!isAtWork) void work();
    },
    { rootMargin: AHEAD },
  );

  async function work(): Promise<void> {
    isAtWork = true;
    for (const card of inSight) {
      inSight.delete(card);
      sight.unobserve(card);
      const { key, find, show } = waiting.get(card)!;
      if (!card.isConnected) continue;
      const picture =
        made.get(key) ??
        (await find()
          .then(smallCopy)
          .catch(() => ""));
      if (made.set(key, picture).size > MAX_HELD) made.delete(made.keys().next().value!);
      show(picture);
    }
    isAtWork = false;
  }

  return (card: Element, wanted: Waiting): void => {
    const known = made.get(wanted.key);
    if (known !== undefined) wanted.show(known);
    else {
      waiting.set(card, wanted);
      sight.observe(card);
    }
  };
}

/** "" when the browser can't read the picture. */
async function smallCopy(address: string): Promise<string> {
  if (!address) return "";
  const file = await (await fetch(address)).blob();
  // The browser reads and shrinks a photograph on a thread of its own. On a canvas it would take the page's.
  const picture = file.type.startsWith("image/svg")
    ? await drawing(address)
    : await createImageBitmap(file, { resizeWidth: MAX_WIDTH, resizeQuality: "medium" });
  const scale = Math.min(1, MAX_WIDTH / picture.width, MAX_HEIGHT / picture.height);
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(picture.width * scale));
  canvas.height = Math.max(1, Math.round(picture.height * scale));
  canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  if (picture instanceof ImageBitmap) picture.close();
  return canvas.toDataURL("image/webp");
}

async function drawing(src: string): Promise<HTMLImageElement> {
  const image = h("img", { src });
  await image.decode();
  return image;
}
