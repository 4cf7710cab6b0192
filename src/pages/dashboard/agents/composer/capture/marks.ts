/** The strokes over a picture. They are kept in the picture's own pixels, so they stay in place at any size. */
import type { Point } from "../../../../../common/contract/records/geometry.ts";
import { h } from "../../../../design/elements.ts";

/** The width of a line on screen, whatever the picture's size. */
const PEN_PX = 4;
const COLOUR = "#ff3b30";

interface Stroke {
  width: number;
  points: Point[];
}

export class Marks {
  readonly picture = h("img", { alt: "The screenshot", draggable: "false" });
  readonly surface = h("canvas");
  strokes: Stroke[] = [];
  canDraw = false;
  #drawing: Stroke | undefined;

  constructor(onStroke: () => void) {
    const { surface } = this;
    surface.addEventListener("pointerdown", (event) => {
      if (event.button !== 0 || !this.canDraw) return;
      surface.setPointerCapture(event.pointerId);
      this.#drawing = { width: PEN_PX / this.#scale(), points: [this.#pointOf(event)] };
      this.redraw();
    });
    surface.addEventListener("pointermove", (event) => {
      if (!this.#drawing) return;
      const samples = event.getCoalescedEvents();
      this.#drawing.points.push(
        ...(samples.length > 0 ? samples : [event]).map((sample) => this.#pointOf(sample)),
      );
      this.redraw();
    });
    const lift = () => {
      if (this.#drawing) this.strokes.push(this.#drawing);
      this.#drawing = undefined;
      onStroke();
    };
    for (const type of ["pointerup", "pointercancel", "lostpointercapture"])
      surface.addEventListener(type, lift);
  }

  /** A pixel of the picture never covers more than one of the screen. */
  fitInto({ clientWidth, clientHeight }: HTMLElement): void {
    const { picture, surface } = this;
    const { naturalWidth, naturalHeight } = picture;
    const scale = Math.min(clientWidth / naturalWidth, clientHeight / naturalHeight, 1 / devicePixelRatio);
    picture.width = Math.max(1, Math.floor(naturalWidth * scale));
    picture.height = Math.max(1, Math.floor(naturalHeight * scale));
    surface.width = Math.round(picture.width * devicePixelRatio);
    surface.height = Math.round(picture.height * devicePixelRatio);
    this.redraw();
  }

  redraw(): void {
    const pen = this.surface.getContext("2d")!;
    const scale = this.surface.width / this.picture.naturalWidth;
    pen.reset();
    pen.scale(scale, scale);
    for (const stroke of [...this.strokes, this.#drawing]) if (stroke) draw(pen, stroke);
  }

  /** The picture with its marks, at its full size. */
  flattened(): HTMLCanvasElement {
    const canvas = h("canvas", { width: this.picture.naturalWidth, height: this.picture.naturalHeight });
    const pen = canvas.getContext("2d")!;
    pen.drawImage(this.picture, 0, 0);
    for (const stroke of this.strokes) draw(pen, stroke);
    return canvas;
  }

  #scale(): number {
    return this.surface.getBoundingClientRect().width / this.picture.naturalWidth;
  }

  #pointOf({ clientX, clientY }: PointerEvent): Point {
    const { left, top } = this.surface.getBoundingClientRect();
    return { x: (clientX - left) / this.#scale(), y: (clientY - top) / this.#scale() };
  }
}

function draw(pen: CanvasRenderingContext2D, { width, points }: Stroke): void {
  Object.assign(pen, {
    lineCap: "round",
    lineJoin: "round",
    lineWidth: width,
    strokeStyle: COLOUR,
    fillStyle: COLOUR,
  });
  const [first, ...rest] = points as [Point, ...Point[]];
  pen.beginPath();
  pen.arc(first.x, first.y, width / 2, 0, 2 * Math.PI);
  pen.fill();
  pen.beginPath();
  pen.moveTo(first.x, first.y);
  for (const [at, { x, y }] of rest.entries()) {
    const next = rest[at + 1];
    if (next) pen.quadraticCurveTo(x, y, (x + next.x) / 2, (y + next.y) / 2);
    else pen.lineTo(x, y);
  }
  pen.stroke();
}
