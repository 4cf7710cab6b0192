/**
 * A page that nobody sees, through which the app uses what the browser knows of the computer: clipboard,
 * notifications, whether the user is there, when the displays change.
 */
import { Signal } from "../signal.ts";
import type { Session } from "./devtools.ts";
import type { Origin } from "./origin.ts";
import { openOwnPage, runScript, serveOrigin } from "./own-page.ts";

/** What the page notices by itself. */
export type ServiceEvent = { kind: "displays" } | { kind: "idle"; idle: boolean; screenLocked: boolean };

export interface Service {
  readonly onServiceEvent: Signal<[noticed: ServiceEvent]>;
  /** Runs a script in the page and returns its value. */
  run(expression: string): Promise<unknown>;
}

/** The shortest time without a touch that the browser tells apart. */
export const IDLE_MS = 60_000;

const WATCH = `
  const post = globalThis.noticed;
  const tellDisplays = () => post('{"kind":"displays"}');
  screen.onchange = tellDisplays;
  getScreenDetails().then((details) => {
    // Each display tells of its own changes, such as another place beside the others.
    (details.onscreenschange = () => {
      for (const display of details.screens) display.onchange = tellDisplays;
      tellDisplays();
    })();
  }).catch(() => {});
  const watch = new IdleDetector();
  watch.onchange = () => post(JSON.stringify({
    kind: "idle", idle: watch.userState === "idle", screenLocked: watch.screenState === "locked" }));
  watch.start({ threshold: ${IDLE_MS} }).catch(() => {});
`;

export async function openService(session: Session, origin: Origin, locale: string): Promise<Service> {
  const onServiceEvent = new Signal<[ServiceEvent]>();
  session.on("Runtime.bindingCalled", ({ payload }) => onServiceEvent.emit(JSON.parse(payload)));
  // The clipboard serves only a page that has the keyboard, so this one emulates focus. The answer is awaited, because
  // a navigation that overtakes the command crashes the page's process.
  await session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: "noticed" }),
    serveOrigin(session, origin, () => {}),
    openOwnPage(session, { locale }),
  ]);

  void runScript(session, `{${WATCH}}`).catch(() => {});

  return {
    onServiceEvent,
    run: (expression) => runScript(session, expression),
  };
}
