/**
 * Looking at the user's screen. Wren looks only after the user's yes, and only during a talk; an agent's screenshot is
 * plain and asks for nothing but the system's own permission.
 */

import type { Answer, Done } from "../../../common/contract/answers.ts";
import type {
  AccessRefusal,
  LookPicture,
  ScreenAccess,
  ScreenEvent,
  ScreenLook,
  ScreenStatus,
} from "../../../common/contract/records/voice.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Display, Os, Pictures, Point, Rect, Screen } from "../../../platform/desktop.ts";
import type { Clock } from "../../base/clock.ts";
import { within } from "../../base/clock.ts";
import { pngSize } from "../../base/files/png-size.ts";
import type { AgentNotice, NoticeOptions } from "../../notifications/index.ts";
import { createAccessWatch } from "../access-watch.ts";
import { holds } from "../control/steps.ts";
import { cropBox, findLoop, type PathPoint } from "./mouse-path.ts";
import { createMouseTrail } from "./mouse-trail.ts";

/** How much of the mouse's way is drawn, and how far back a circle may begin. */
const DRAW_MS = 4000;
const LOOP_MS = 5000;
/** The longest side of a picture, in pixels. A model sees no more of the screen, and small writing stays legible. */
const OVERVIEW_MAX = 1568;
const CLOSEUP_MAX = 1024;
const SELECTION_MS = 900;
const SELECTION_CHARS = 2000;
const APP_CHARS = 80;
const NO_PICTURE = "Could not take a picture of the screen. Try again.";

const ALLOW_CARD = {
  title: "Show Wren your screen?",
  body: "Shared with your chat.",
  action: "Allow",
  tone: "attention",
  lifeMs: 30_000,
} as const satisfies NoticeOptions;

/** The reasons with which the card closes and that don't mean No. */
const SAYS_NOTHING = ["clicked", "answered", "failed"];

export interface ScreenParts {
  os: Os;
  clock: Clock;
  screen: Pick<Screen, "cursor" | "nearestPoint" | "primary" | "picture">;
  pictures: Pictures;
  /** Whether the system lets the app take pictures of the screen. */
  access(): ScreenAccess;
  /** Why Wren can't be used here; empty when it can. */
  refusal(): string;
  isAllowed(): boolean;
  /** Stores the user's yes. Throws when that fails. */
  setAllowed(): void;
  openAccessSettings(): Promise<unknown>;
  /** The backend's answer, with `text` and `app`; undefined when there was none. */
  readSelection(): Promise<unknown>;
  showCard(card: NoticeOptions): AgentNotice;
  /** How the system's settings list the app. */
  appName: string;
  notify(event: ScreenEvent): void;
}

export interface ScreenCapture {
  ok: true;
  png: Uint8Array;
  width: number;
  height: number;
  /** The display, in screen points. */
  bounds: Rect;
  /** How many screen points one pixel is. */
  perPixel: number;
}

export type WrenScreen = ReturnType<typeof createWrenScreen>;

export function createWrenScreen(parts: ScreenParts) {
  const { clock, screen, pictures, appName, notify } = parts;
  const trail = createMouseTrail(clock, screen);
  let card: AgentNotice | undefined;

  const access = () => (parts.os === "darwin" ? parts.access() : "granted");
  const accessWatch = createAccessWatch(
    clock,
    () => access() === "granted",
    () => notify({ type: "access-on" }),
  );

  function watch(on: boolean): Answer<{ watching: boolean }> {
    const watching = on && !parts.refusal();
    if (watching) trail.renew();
    else trail.stop();
    return { ok: true, watching };
  }

  function status(): Answer<ScreenStatus> {
    const available = !parts.refusal();
    return { ok: true, available, allowed: available && parts.isAllowed(), access: access(), appName };
  }

  function ask(): Answer<{ allowed?: true; asking?: boolean }> {
    const error = parts.refusal();
    if (error) return { ok: false, error };
    if (parts.isAllowed()) return { ok: true, allowed: true };
    if (card) return { ok: true, asking: true };
    try {
      const own = parts.showCard({
        ...ALLOW_CARD,
        onClick() {
          parts.setAllowed();
          notify({ type: "allowed" });
        },
        onClose(reason) {
          if (card === own) card = undefined;
          if (!SAYS_NOTHING.includes(reason)) notify({ type: "declined" });
        },
      });
      card = own;
      return { ok: true, asking: true };
    } catch {
      return { ok: true, asking: false };
    }
  }

  function closeCard(): void {
    card?.close("answered");
    card = undefined;
  }

  function allow(): Answer<{ allowed: true }> {
    const error = parts.refusal();
    if (error) return { ok: false, error };
    parts.setAllowed();
    closeCard();
    return { ok: true, allowed: true };
  }

  function decline(): Done {
    closeCard();
    return { ok: true };
  }

  async function requestAccess(): Promise<{ ok: true; access: "granted" } | AccessRefusal> {
    const error = parts.refusal();
    if (error) return { ok: false, error };
    if (access() === "granted") return { ok: true, access: "granted" };
    // The system lists an app in its settings only once it has tried.
    await screen.picture(screen.primary()).catch(() => {});
    await parts.openAccessSettings().catch(() => {});
    accessWatch.start();
    return { ok: false, needsMacAccess: true, appName };
  }

  function refusalToLook(): AccessRefusal | undefined {
    const error = parts.refusal();
    if (error) return { ok: false, error };
    return parts.isAllowed() ? undefined : { ok: false, needsConsent: true };
  }

  const refusalOfAccess = (): AccessRefusal | undefined =>
    access() === "granted" ? undefined : { ok: false, needsMacAccess: true, appName };

  /** The display with the mouse. Where the mouse's place isn't known, it is the first one. */
  async function pointed(): Promise<{ mouse: Point | null; display: Display }> {
    const mouse = await screen.cursor().catch(() => null);
    return { mouse, display: mouse ? screen.nearestPoint(mouse) : screen.primary() };
  }

  async function look(): Promise<({ ok: true } & ScreenLook) | AccessRefusal> {
    const refused = refusalToLook() ?? refusalOfAccess();
    if (refused) return refused;
    const { mouse, display } = await pointed();
    const [png, selected] = await Promise.all([screen.picture(display), selection()]);
    if (png.length === 0) return { ok: false, error: NO_PICTURE };

    const { bounds } = display;
    const here = mouse && { ...mouse, t: clock.now() };
    const path = (ms: number) => [
      ...trail.since(ms).filter((point) => holds(bounds, point)),
      ...(here ? [here] : []),
    ];
    const loop = findLoop(path(LOOP_MS));
    const draw = (box: Rect, maxEdge: number) =>
      lookPicture({ png, bounds, box, maxEdge, path: path(DRAW_MS), mouse });
    const [overview, closeup] = await Promise.all([
      draw(bounds, OVERVIEW_MAX),
      loop && draw(cropBox(loop, bounds), CLOSEUP_MAX),
    ]);
    return { ok: true, overview, closeup, ...selected };
  }

  async function lookPicture(from: {
    png: Uint8Array;
    bounds: Rect;
    /** The part of the display that the picture shows. */
    box: Rect;
    maxEdge: number;
    path: PathPoint[];
    mouse: Point | null;
  }): Promise<LookPicture> {
    const { png, bounds, box, maxEdge, path, mouse } = from;
    const full = pngSize(png);
    const scale = full.width / bounds.width;
    const [x, y] = [Math.round((box.x - bounds.x) * scale), Math.round((box.y - bounds.y) * scale)];
    const part = {
      x,
      y,
      width: Math.min(Math.round(box.width * scale), full.width - x),
      height: Math.min(Math.round(box.height * scale), full.height - y),
    };
    const picture = await fitted(png, maxEdge, box === bounds ? undefined : part);
    const size = pngSize(picture);
    const perPoint = size.width / box.width;
    const place = (point: Point): [number, number] => [
      Math.round((point.x - box.x) * perPoint),
      Math.round((point.y - box.y) * perPoint),
    ];
    return {
      url: `data:image/png;base64,${Buffer.from(picture).toString("base64")}`,
      ...size,
      trail: path.filter((point) => holds(box, point)).map(place),
      cursor: mouse && (box === bounds || holds(box, mouse)) ? place(mouse) : null,
    };
  }

  async function fitted(png: Uint8Array, maxEdge: number, part?: Rect): Promise<Uint8Array> {
    const { width, height } = pngSize(png);
    if (!part && Math.max(width, height) <= maxEdge) return png;
    return pictures.redraw(png, { maxEdge, type: "image/png", quality: 1, ...(part && { part }) });
  }

  /** A screenshot on which one pixel is one screen point, where that fits. It never asks the user anything. */
  async function capture({ agent = false } = {}): Promise<ScreenCapture | AccessRefusal> {
    const refused = (agent ? undefined : refusalToLook()) ?? refusalOfAccess();
    if (refused) return refused;
    const { display } = await pointed();
    const { bounds } = display;
    const full = await screen.picture(display);
    if (full.length === 0) return { ok: false, error: NO_PICTURE };
    const png = await fitted(full, Math.min(Math.max(bounds.width, bounds.height), OVERVIEW_MAX));
    const size = pngSize(png);
    const perPixel = Math.round((bounds.width / size.width) * 1000) / 1000;
    return { ok: true, png, ...size, bounds, perPixel };
  }

  /** The selected text and its app. Empty when they can't be read at once, since a look doesn't wait. */
  async function selection(): Promise<Pick<ScreenLook, "selection" | "app">> {
    const reading = parts.readSelection().catch(() => undefined);
    const { text, app } = fieldsOf(await within(clock, SELECTION_MS, reading, undefined));
    return { selection: textOf(text).slice(0, SELECTION_CHARS), app: textOf(app).slice(0, APP_CHARS) };
  }

  function stop(): void {
    trail.stop();
    accessWatch.stop();
  }

  return { watch, status, ask, allow, decline, requestAccess, look, capture, stop };
}
