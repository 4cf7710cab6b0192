/** The part of the `x11` package that is used here. The package has no types of its own. */
declare module "x11" {
  import type { EventEmitter } from "node:events";
  import type { Socket } from "node:net";

  /** Answering true marks an error as handled. */
  export type Callback<Reply> = (error: Error | null, reply: Reply) => unknown;

  export interface XEvent {
    name: string;
    wid: number;
    /** For a window that is new, or was put elsewhere: the window that it lies in. */
    parent: number;
    /** Of a new window: no window manager looks after it. */
    overrideRedirect: boolean;
    atom: number;
    /** The key, or in a button event the button. */
    keycode: number;
    /** The modifiers and buttons that were held. */
    buttons: number;
    time: number;
    x: number;
    y: number;
    width: number;
    height: number;
    mode: number;
    /** Where the focus came from, or went. */
    detail: number;
    /** When the user has changed it: the number of the layout that is on now. */
    group: number;
    /** Of a key that was listened for beside the program that gets it. */
    mods: { effective: number };
    /** The event as it came. */
    rawData: Buffer;
    /** When something was copied: the clipboard, and the window that has it. */
    selection: number;
    owner: number;
    /** Of a message from one program to another. */
    message_type: number;
    data: number[];
  }

  export interface Extensions {
    xinerama: {
      QueryScreens(done: Callback<{ x: number; y: number; width: number; height: number }[]>): void;
    };
    fixes: {
      SelectSelectionInput(window: number, selection: number, events: number): void;
    };
    xinput: {
      XISelectEvents(window: number, events: { deviceId: number; mask: string[] }): void;
    };
    xkb: {
      SelectEvents(
        device: number,
        kinds: number,
        clear: 0,
        all: 0,
        mapParts: 0,
        map: 0,
        details: { stateNotify: [parts: number, wanted: number] },
      ): void;
      GetState(device: number, done: Callback<{ group: number }>): void;
    };
    shape: {
      Rectangles(operation: 0, kind: number, window: number, x: 0, y: 0, rectangles: number[][]): void;
    };
  }

  type Values = Record<string, number>;

  export interface Client extends EventEmitter {
    readonly stream: Socket;
    atoms: Values;
    AllocID(): number;
    require<Name extends keyof Extensions>(name: Name, done: Callback<Extensions[Name]>): void;
    CreateColormap(id: number, window: number, visual: number, allocate: 0): void;
    FreeColormap(id: number): void;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      attributes: Values,
    ): void;
    ConfigureWindow(window: number, values: Values): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    /** Insert or remove. */
    ChangeSaveSet(change: 0 | 1, window: number): void;
    GetGeometry(
      drawable: number,
      done: Callback<{ xPos: number; yPos: number; width: number; height: number }>,
    ): void;
    /** The children come from the bottom up. */
    QueryTree(window: number, done: Callback<{ parent: number; children: number[] }>): void;
    DestroyWindow(window: number): void;
    ClearArea(window: number, x: 0, y: 0, width: 0, height: 0, exposures: 0): void;
    CreatePixmap(id: number, drawable: number, depth: number, width: number, height: number): void;
    FreePixmap(id: number): void;
    CreateGC(id: number, drawable: number, values: Values): void;
    FreeGC(id: number): void;
    PutImage(
      format: number,
      drawable: number,
      context: number,
      width: number,
      height: number,
      x: number,
      y: number,
      leftPad: 0,
      depth: number,
      data: Buffer,
    ): void;
    SendEvent(destination: number, propagate: 0, mask: number, event: object): void;
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Callback<{ data: Buffer }>,
    ): void;
    GetSelectionOwner(selection: number, done: Callback<number>): void;
    GetInputFocus(done: Callback<{ focus: number }>): void;
    SetInputFocus(window: number, revertTo: number): void;
    QueryPointer(window: number, done: Callback<{ rootX: number; rootY: number }>): void;
    GetKeyboardMapping(first: number, count: number, done: Callback<number[][]>): void;
    ChangeKeyboardControl(values: { autoRepeatMode: 1 }): void;
    GrabKeyboard(
      window: number,
      ownerEvents: 0,
      time: number,
      pointerMode: number,
      keyboardMode: number,
      done: Callback<unknown>,
    ): void;
    UngrabKeyboard(time: number): void;
    GrabKey(
      window: number,
      ownerEvents: 0,
      modifiers: number,
      keycode: number,
      pointerMode: 1,
      keyboardMode: 0 | 1,
      done: Callback<undefined>,
    ): void;
    UngrabKey(window: number, keycode: number, modifiers: number): void;
    GrabButton(
      window: number,
      ownerEvents: 0,
      events: number,
      pointerMode: 0 | 1,
      keyboardMode: 0 | 1,
      confineTo: 0,
      cursor: 0,
      button: number,
      modifiers: number,
    ): void;
    AllowEvents(mode: number, time: number): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      done: Callback<{ destX: number; destY: number }>,
    ): void;
    InternAtom(onlyIfExists: boolean, name: string, done: Callback<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      property: number,
      type: number,
      offset: number,
      length: number,
      done: Callback<{ data: Buffer }>,
    ): void;
    ChangeProperty(
      mode: 0,
      window: number,
      property: number,
      type: number,
      format: 8 | 32,
      data: Buffer,
    ): void;
    ChangeWindowAttributes(window: number, attributes: Values, done?: Callback<undefined>): void;
    terminate(): void;
  }

  export interface Display {
    client: Client;
    screen: { root: number; depths: Record<number, Record<number, { vid: number; class: number }>> }[];
    /** The bits by which a program numbers what it makes. The others are its own number. */
    resource_mask: number;
    min_keycode: number;
    max_keycode: number;
  }

  export interface EventMasks {
    PropertyChange: number;
    StructureNotify: number;
    FocusChange: number;
    SubstructureNotify: number;
  }

  const x11: {
    createClient(options: { display: string }, done: Callback<Display>): Client;
    eventMask: EventMasks;
  };
  export default x11;
}
