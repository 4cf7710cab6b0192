/** A picture, fitted to the column until the user zooms. */
import type { Point, Size } from "../../../../common/contract/records/geometry.ts";
import { extension } from "../../../../common/rules/preview/file-kinds.ts";
import {
  clampImageZoom,
  imageFitScale,
  imageZoomLabel,
  imageZoomScroll,
  pinchImageZoom,
  stepImageZoom,
} from "../../../../common/rules/preview/sizes.ts";
import { describe, h, setText } from "../../../design/elements.ts";
import { here } from "../../../shared/platform-words.ts";
import { failure, textButton } from "../model/preview/controls.ts";
import type { TabView } from "../model/preview/tabs.ts";
import { fileKind, type OpenFile, scrollArea, whenShown } from "./file-tab.ts";
import { textMeta } from "./source.ts";

const MARGIN = 24;

/** How a tab's picture is looked at. The picture's next version is then shown in the same way. */
interface Look {
  /** Undefined while the picture follows the column's size. */
  zoom: number | undefined;
  area: HTMLElement;
}
const looks = new WeakMap<OpenFile, Look>();

export const imageTab = fileKind({ draw: imageView });

async function imageView(open: OpenFile): Promise<TabView> {
  const { tab, file } = open;
  if (!file.address) return { body: failure(tab, "File is missing", "It may have been moved or deleted.") };
  const image = h("img", { src: file.address, alt: tab.label, draggable: "false", hidden: true });
  let natural: Size;
  try {
    await image.decode();
    natural = { width: image.naturalWidth, height: image.naturalHeight };
    if (extension(file.path) === "svg") natural = await drawnSize(file.address, natural);
  } catch {
    return { body: failure(tab, "Image preview failed", here("Find the file in Finder instead.")) };
  }
  const last = looks.get(open);
  const place = { left: last?.area.scrollLeft, top: last?.area.scrollTop };
  const box = h(
    "div",
    {
      class: "agent-viewer-picture",
      style: `padding: ${MARGIN}px`,
      wheel: pinch,
      dblclick: toggle,
      pointerdown: pan,
    },
    image,
  );
  const area = scrollArea(tab.label, box);
  const look: Look = { zoom: last?.zoom, area };
  looks.set(open, look);
  const out = zoomButton("−", "Zoom out", () => step(-1));
  const label = zoomButton("100%", "Fit to panel", () => setZoom(undefined));
  const closer = zoomButton("+", "Zoom in", () => step(1));

  const fit = () =>
    imageFitScale(natural, { width: area.clientWidth - 2 * MARGIN, height: area.clientHeight - 2 * MARGIN });
  const scale = () => (look.zoom === undefined ? fit() : clampImageZoom(look.zoom, fit()));
  const canPan = () => area.scrollWidth > area.clientWidth + 1 || area.scrollHeight > area.clientHeight + 1;
  new ResizeObserver(resize).observe(area);
  whenShown(area, () => area.scrollTo(place));

  const tools = h(
    "div",
    { class: "agent-viewer-zoom", role: "group", "aria-label": "Zoom" },
    out,
    label,
    closer,
  );
  return { body: area, tools, meta: textMeta(open) };

  function resize(): void {
    if (!area.clientWidth) return;
    const now = scale();
    image.width = Math.max(1, Math.round(natural.width * now));
    image.height = Math.max(1, Math.round(natural.height * now));
    image.hidden = false;
    box.classList.toggle("can-pan", canPan());
    setText(label, imageZoomLabel(now));
    label.ariaPressed = String(look.zoom === undefined);
    label.disabled = false;
    out.disabled = stepImageZoom(now, -1, fit()) >= now;
    closer.disabled = stepImageZoom(now, 1, fit()) <= now;
  }

  /** What is at the point stays there. */
  function setZoom(
    next: number | undefined,
    at: Point = { x: area.clientWidth / 2, y: area.clientHeight / 2 },
  ): void {
    const before = { scale: scale(), x: image.offsetLeft, y: image.offsetTop };
    const scrolled = { left: area.scrollLeft, top: area.scrollTop };
    look.zoom = next;
    resize();
    const { left, top } = imageZoomScroll(scrolled, at, before, [before.scale, scale()]);
    area.scrollTo(left + image.offsetLeft - before.x, top + image.offsetTop - before.y);
  }

  function step(direction: 1 | -1): void {
    const next = stepImageZoom(scale(), direction, fit());
    setZoom(Math.abs(next - fit()) < 0.001 ? undefined : next);
  }

  function pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = area.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  /** A pinch on a trackpad arrives as the wheel with Ctrl. */
  function pinch(event: WheelEvent): void {
    if (!event.ctrlKey) return;
    event.preventDefault();
    setZoom(pinchImageZoom(scale(), event.deltaY, fit()), pointOf(event));
  }

  function toggle(event: MouseEvent): void {
    const isZoomed = Math.abs(scale() - fit()) > 0.01;
    setZoom(isZoomed ? undefined : fit() > 0.99 ? 2 : 1, pointOf(event));
  }

  function pan(press: PointerEvent): void {
    if (press.button !== 0 || !canPan()) return;
    const from = { x: area.scrollLeft + press.clientX, y: area.scrollTop + press.clientY };
    const move = ({ clientX, clientY }: PointerEvent) => area.scrollTo(from.x - clientX, from.y - clientY);
    box.setPointerCapture(press.pointerId);
    box.addEventListener("pointermove", move);
    box.addEventListener("lostpointercapture", () => box.removeEventListener("pointermove", move), {
      once: true,
    });
  }
}

/** Many drawings name no size of their own, and the browser then makes stamps of them, on which no word can be read. */
async function drawnSize(address: string, given: Size): Promise<Size> {
  const text = await (await fetch(address)).text();
  const svg = new DOMParser().parseFromString(text, "image/svg+xml").documentElement;
  const isSized =
    !(svg instanceof SVGSVGElement) || svg.width.baseVal.unitType !== SVGLength.SVG_LENGTHTYPE_PERCENTAGE;
  return isSized || svg.viewBox.baseVal.width <= given.width ? given : svg.viewBox.baseVal;
}

function zoomButton(text: string, name: string, click: () => void): HTMLButtonElement {
  const button = textButton(text, click, "ghost");
  describe(button, name);
  button.disabled = true;
  return button;
}
