/**
 * Boxes that ask the user, drawn by the app's own windows. A box lies over the pages of its window, or fills a small
 * window of its own. What was asked is kept here, so a box outlives the page that shows it.
 */
import { homedir } from "node:os";
import { dirname, resolve } from "node:path";
import type {
  AppWindow,
  Dialogs,
  MenuOptions,
  MessageOptions,
  Os,
  Rect,
  Size,
  WindowOptions,
} from "../../desktop.ts";
import { Signal } from "../../signal.ts";
import type { RecordedDialog, Records } from "../recorded.ts";
import type { Surface } from "../surface.ts";
import type { HostWindow } from "../windows.ts";
import { createChooser } from "./chooser.ts";
import { findPlaces } from "./folders.ts";
import type { DrawnChooser, DrawnDialog, DrawnMessage, FromDialog, ToDialog } from "./messages.ts";

export interface DialogParts {
  os: Os;
  records: Records;
  /** Makes a window that is none of the app's own. */
  openWindow(options: WindowOptions): HostWindow;
  /** The part of the screen where such a window may lie. */
  workArea(): Rect;
}

export interface HostDialogs extends Dialogs {
  /** Answers the index of a choice, or -1. */
  menu(parent: AppWindow | null, options: MenuOptions): Promise<number>;
  /** A window has a page to draw its boxes on. */
  enter(window: HostWindow, surface: Surface): void;
  /** The page is gone; the boxes wait for the next one. */
  leave(window: HostWindow): void;
  receive(box: number, message: FromDialog): void;
}

type Picture = Omit<DrawnMessage, "id" | "alone"> | Omit<DrawnChooser, "id" | "alone">;

interface Box {
  picture: DrawnDialog;
  window: HostWindow;
  /** The box underneath, which this one asks about. */
  over: Box | null;
  /** Whether the user can answer it: it is drawn. */
  ready: boolean;
  record: RecordedDialog;
  receive(message: FromDialog): void;
}

interface Question<Answer> {
  picture: Picture;
  parent: AppWindow | null;
  over?: Box | null;
  cancelled: Answer;
}

interface DialogChannel<Answer> {
  box: Box;
  post(message: ToDialog): void;
  answer(answer: Answer): void;
}

/** A window smaller than this has no room for a box. */
const MIN_PARENT_SIZE: Record<DrawnDialog["kind"], Size> = {
  message: { width: 320, height: 200 },
  open: { width: 400, height: 300 },
  save: { width: 400, height: 300 },
};
const OWN_SIZE: Record<DrawnDialog["kind"], Size> = {
  message: { width: 440, height: 200 },
  open: { width: 780, height: 540 },
  save: { width: 780, height: 540 },
};
const MIN_MESSAGE_HEIGHT = 110;
const MAX_MESSAGE_HEIGHT = 560;
const RECENT_FOLDERS = 3;

export function createDialogs({ os, records, openWindow, workArea }: DialogParts): HostDialogs {
  const home = homedir();
  const boxes = new Set<Box>();
  const changed = new Signal<[kind: DrawnDialog["kind"], isOpen: boolean]>();
  const surfaces = new WeakMap<HostWindow, Surface>();
  let recent: string[] = [];
  let lastId = 0;

  /** The first box of a window with what it asks on top of it. Later ones wait for their turn. */
  function shownIn(window: HostWindow): Box[] {
    const waiting = [...boxes].filter((box) => box.window === window);
    return waiting.filter((box) => box === waiting[0] || box.over === waiting[0]);
  }

  function draw(window: HostWindow): void {
    surfaces.get(window)?.post({ kind: "dialogs", boxes: shownIn(window).map((box) => box.picture) });
    record();
  }

  function forgetDrawn(window: HostWindow): void {
    for (const box of boxes) if (box.window === window) box.ready = false;
    record();
  }

  function record(): void {
    const windows = new Set([...boxes].map((box) => box.window));
    const tops = [...windows].map((window) => shownIn(window).at(-1)!);
    records.dialogs = tops.filter((box) => box.ready).map((box) => box.record);
  }

  function ask<Answer>(
    { picture, parent, over = null, cancelled }: Question<Answer>,
    begin: (channel: DialogChannel<Answer>) => (message: FromDialog) => void,
  ): Promise<Answer> {
    const { window, alone } = over ? { window: over.window, alone: false } : placeFor(picture, parent);
    const drawn = { ...picture, id: ++lastId, alone };
    return new Promise((resolve) => {
      const post = (message: ToDialog) => {
        if (message.kind === "problem") box.record.problem = message.text;
        surfaces.get(window)?.post({ kind: "dialog", box: drawn.id, message });
      };
      const answer = (value: Answer) => {
        if (!boxes.delete(box)) return;
        changed.emit(picture.kind, false);
        stopWatching();
        if (alone) window.destroy();
        // The box that is uncovered now can be answered once the page has drawn it so.
        for (const next of shownIn(window)) next.ready = false;
        draw(window);
        resolve(value);
      };
      const box: Box = {
        picture: drawn,
        window,
        over,
        ready: false,
        record: recordOf(drawn, post),
        receive(message) {
          if (message.kind === "cancel") return answer(cancelled);
          if (message.kind === "drawn") {
            box.ready = true;
            record();
          }
          receive(message);
        },
      };
      const receive = begin({ box, post, answer });
      const stopWatching = window.onClosed(() => answer(cancelled));
      boxes.add(box);
      changed.emit(picture.kind, true);
      draw(window);
    });
  }

  function fit(window: HostWindow, missing: number): void {
    const height = Math.max(
      MIN_MESSAGE_HEIGHT,
      Math.min(window.getBounds().height + missing, MAX_MESSAGE_HEIGHT),
    );
    window.setBounds(centred({ ...OWN_SIZE.message, height }));
  }

  /** The parent, or a window of the box's own when the parent isn't there to be seen. */
  function placeFor(picture: Picture, parent: AppWindow | null): { window: HostWindow; alone: boolean } {
    const window = parent as HostWindow | null;
    if (window?.isVisible() && !window.isMinimized() && !window.options.panel) {
      const { width, height } = window.getContentSize();
      const least = MIN_PARENT_SIZE[picture.kind];
      if (width >= least.width && height >= least.height) return { window, alone: false };
    }
    const title = picture.kind === "message" ? "Tamsel" : picture.title;
    return { window: openWindow({ title, ...centred(OWN_SIZE[picture.kind]) }), alone: true };
  }

  function centred(size: Size): Rect {
    const area = workArea();
    const width = Math.min(size.width, area.width);
    const height = Math.min(size.height, area.height);
    const x = Math.round(area.x + (area.width - width) / 2);
    return { x, y: Math.round(area.y + (area.height - height) / 3), width, height };
  }

  function askMessage(options: MessageOptions, parent: AppWindow | null, over?: Box): Promise<number> {
    const { type, message, detail = "", buttons = [], defaultId = 0 } = options;
    const labels = buttons.length > 0 ? buttons : ["OK"];
    const cancelId = options.cancelId ?? labels.length - 1;
    const picture: Picture = {
      kind: "message",
      type,
      message,
      detail,
      buttons: inOrder(labels, defaultId, cancelId, os),
      defaultId,
    };
    return ask<number>({ picture, parent, over, cancelled: cancelId }, ({ box, answer }) => (message) => {
      if (message.kind === "press") answer(message.button);
      if (message.kind === "fit") fit(box.window, message.missing);
    });
  }

  function askPaths(
    parent: AppWindow | null,
    picture: Picture & { kind: "open" | "save" },
    defaultPath = "",
  ) {
    const start = resolve(recent[0] ?? home, defaultPath);
    return ask<string[]>({ picture, parent, cancelled: [] }, ({ box, post, answer }) =>
      createChooser({
        picture,
        home,
        start,
        places: findPlaces(os, home, [start, ...recent]),
        post,
        answer(paths) {
          recent = [...new Set([dirname(paths[0]!), ...recent])].slice(0, RECENT_FOLDERS);
          answer(paths);
        },
        async confirmReplace(name) {
          const question: MessageOptions = {
            type: "warning",
            message: `Replace “${name}”?`,
            detail: "A file with this name is already here. Replacing it overwrites what it holds.",
            buttons: ["Cancel", "Replace"],
            cancelId: 0,
          };
          return (await askMessage(question, null, box)) === 1;
        },
      }),
    );
  }

  return {
    onChange: changed.listen,
    menu(parent, { title, detail, choices }) {
      const buttons = choices.map(({ label, key, menu }, id) => ({ id, label, key, menu }));
      const picture = {
        kind: "message",
        type: undefined,
        message: title,
        detail,
        buttons,
        defaultId: 0,
      } as const;
      return ask<number>({ picture, parent, cancelled: -1 }, ({ answer }) => (message) => {
        if (message.kind === "press") answer(message.button);
      });
    },
    message: (parent, options) => askMessage(options, parent),
    open(parent, { defaultPath, ...options }) {
      const { kind: chooses, multiple = false, filters = [], showHidden = false } = options;
      const { title = OPEN_TITLES[chooses], canCreateFolder = false } = options;
      const buttonLabel = chooses === "folder" ? "Choose" : "Open";
      const facts = { title, buttonLabel, chooses, multiple, filters, showHidden, canCreateFolder };
      return askPaths(parent, { kind: "open", ...facts }, defaultPath);
    },
    async save(parent, { title = "Save", filters = [], defaultPath }) {
      const rest = { chooses: "file", multiple: false, showHidden: false, canCreateFolder: true } as const;
      const paths = await askPaths(
        parent,
        { kind: "save", title, buttonLabel: "Save", filters, ...rest },
        defaultPath,
      );
      return paths[0] ?? null;
    },
    enter(window, surface) {
      surfaces.set(window, surface);
      surface.onLost.listen(() => forgetDrawn(window));
      surface.onRestarted.listen(() => draw(window));
      draw(window);
    },
    leave: forgetDrawn,
    receive(id, message) {
      for (const box of boxes) if (box.picture.id === id) box.receive(message);
    },
  };
}

const OPEN_TITLES = {
  file: "Open a file",
  folder: "Choose a folder",
  "file-or-folder": "Open a file or folder",
};

/** The systems put the confirming button at different ends of the row. */
function inOrder(labels: string[], defaultId: number, cancelId: number, os: Os): DrawnMessage["buttons"] {
  const buttons = labels.map((label, id) => ({ id, label }));
  const rank = ({ id }: { id: number }) => (id === defaultId ? 2 : id === cancelId ? 1 : 0);
  if (os === "win32") return buttons;
  return buttons.sort((one, other) => rank(one) - rank(other));
}

function recordOf(drawn: DrawnDialog, post: (message: ToDialog) => void): RecordedDialog {
  const isMessage = drawn.kind === "message";
  const record: RecordedDialog = {
    kind: drawn.kind,
    text: isMessage ? drawn.message : drawn.title,
    detail: isMessage ? drawn.detail : "",
    buttons: isMessage ? drawn.buttons.map((button) => button.label) : ["Cancel", drawn.buttonLabel],
    problem: "",
    answer(answer) {
      record.problem = "";
      post({ kind: "answer", answer });
    },
  };
  return record;
}
