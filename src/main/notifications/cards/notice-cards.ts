/**
 * The cards in a corner of the screen. They are the app's own because the system picks the display for its
 * notifications, and a card belongs on the display of the window that it is about.
 */

import { type NoticeState, zpAgentNotice } from "../../../common/contract/agent-notice.ts";
import type { Display, Page, Rect } from "../../../platform/desktop.ts";
import type { CancelTimer } from "../../base/clock.ts";
import { activeDisplay } from "../../base/displays.ts";
import type { Host } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { SmallWindow } from "../../base/small-window.ts";
import { createMotion, type Motion, OUT_OF_SIGHT, slotBounds } from "./card-motion.ts";

const NOTICE_LIFE_MS = 10_000;
const SLIDE_IN_MS = 260;
const SLIDE_OUT_MS = 180;
const LEAST_LIFE_AFTER_HOVER_MS = 1000;
const MAX_VISIBLE = 4;

export interface NoticeOptions extends Pick<NoticeState, "title" | "body" | "tone"> {
  /** The button's label, when it is not "Open". */
  action?: string;
  /** With 0 the card stays until somebody closes it. */
  lifeMs?: number;
  /** The frame of the window that it is about. Without one it goes to the pointer's display. */
  bounds?: Rect | undefined;

  onShow?(): void;
  /** Called when the mouse button goes down on the card. */
  onPress?(): void;
  onClick?(): void;
  /** "expired", "dismissed", "replaced", "clicked", or what `close` was given. */
  onClose?(reason: string): void;
}

export interface AgentNotice {
  close(reason?: string): void;
}

export interface NoticeCards {
  /** Where no panel can be shown, a system notification takes the card's place. It is never pressed or closed. */
  show(options: NoticeOptions): AgentNotice;
  /** Makes a window ahead, which takes a second or more, so that the first card comes at once. */
  prepare(): void;
  closeAll(): void;
  registerOperations(registry: PageRegistry): void;
}

interface Card {
  options: NoticeOptions;
  isClosed: boolean;
  isHovered: boolean;
  remainingMs: number;
  life?: { since: number; cancel: CancelTimer } | undefined;
  hasCountdown: boolean;
  /** Set as soon as the card has a window. */
  stage?: { window: SmallWindow; display: Display; slot: Rect; motion?: Motion | undefined };
}

type CardHost = Pick<
  Host,
  "os" | "clock" | "log" | "desktop" | "pages" | "smallWindow" | "errors" | "mainWindow"
>;

export function createNoticeCards(host: CardHost): NoticeCards {
  const { os, clock, log, desktop, pages } = host;
  const { members } = zpAgentNotice;
  /** The cards that have a window, the newest first. */
  let cards: Card[] = [];
  /** A page costs some 40 MB, so only one waits. That of a closed card waits next, or is freed. */
  let spare: SmallWindow | null = null;
  let reducedMotion = false;

  const placedOn = ({ id }: Display) => cards.filter(({ stage }) => stage?.motion && stage.display.id === id);
  const cardOf = (page: Page) => cards.find(({ stage }) => stage?.window.current()?.page === page);

  function slotOn(display: Display, index: number): Rect {
    const window = host.mainWindow.window();
    const bounds = window?.isVisible() && !window.isMinimized() ? window.getBounds() : undefined;
    return slotBounds(os, display, index, bounds);
  }

  function newWindow(): SmallWindow {
    return host.smallWindow("agent-notice", ({ page }) =>
      page.onLoaded(() => {
        const card = cardOf(page);
        if (card) present(card, page);
      }),
    );
  }

  async function open(card: Card): Promise<void> {
    const { title, body, bounds, onShow, onClick = () => {} } = card.options;
    const [canShow, display] = await Promise.all([
      desktop.windows.canShowPanels(),
      bounds && bounds.width > 0 && bounds.height > 0
        ? desktop.screen.matching(bounds)
        : activeDisplay(desktop.screen),
    ]);
    if (card.isClosed) return;
    if (!canShow) {
      desktop.notifications.show({ title, body, silent: true }, onClick);
      return onShow?.();
    }
    const others = cards.filter(({ stage }) => stage!.display.id === display.id);
    // Only a card that would go by itself makes room, and not what waits for the user, such as a reminder.
    const oldest = others.findLast(({ isHovered, options }) => !isHovered && options.lifeMs !== 0);
    if (others.length >= MAX_VISIBLE && oldest) makeRoom(oldest);
    card.stage = { window: takeWindow(), display, slot: slotOn(display, 0) };
    cards.unshift(card);
    const { page } = card.stage.window.ensure();
    if (!page.isLoading()) present(card, page);
  }

  /** Closes a card for a new one. If no page waits, it closes at once, and the new card gets its page. */
  function makeRoom(card: Card): void {
    if (!spare) {
      card.stage!.motion?.stop();
      card.stage!.motion = undefined;
    }
    close(card, "replaced");
  }

  function prepare(): void {
    desktop.windows
      .canShowPanels()
      .then((canShow) => {
        if (!canShow) return;
        spare ??= newWindow();
        spare.ensure();
      })
      .catch((error) => host.errors.reportError("agent-notice", error));
  }

  function takeWindow(): SmallWindow {
    const waiting = spare;
    spare = null;
    if (!waiting?.current()?.page.isCrashed()) return waiting ?? newWindow();
    waiting.release();
    return newWindow();
  }

  /** Shows the card on its page, which may have loaded again under it. */
  function present(card: Card, page: Page): void {
    const { title, body, tone, action = "Open", lifeMs } = card.options;
    pages.pushTo(page, members.onState, { title, body, tone, action, stays: lifeMs === 0 });
    const stage = card.stage!;
    if (stage.motion) return;

    const { window, display } = stage;
    stage.motion = createMotion(
      clock,
      { y: stage.slot.y, shift: reducedMotion ? 0 : OUT_OF_SIGHT, opacity: 0 },
      ({ y, ...step }) => {
        window.current()?.window.setTransition(step);
        window.current()?.window.setBounds({ ...stage.slot, y });
      },
    );
    cards = [card, ...cards.filter((other) => other !== card)];
    relayout(display, card);
    stage.motion.glide({ shift: 0, opacity: 1 }, SLIDE_IN_MS, () => startLife(card));
    window.show();
    log(`[agent-notice] shown display=${display.id}`);
    card.options.onShow?.();
  }

  function relayout(display: Display, newcomer?: Card): void {
    placedOn(display).forEach((card, index) => {
      if (card === newcomer) return;
      const { y } = slotOn(display, index);
      if (reducedMotion) card.stage!.motion!.jump({ y });
      else card.stage!.motion!.glide({ y }, SLIDE_OUT_MS);
    });
  }

  // A card may stay for days, and its display be unplugged meanwhile.
  desktop.screen.onChange(() => {
    for (const { stage } of cards) {
      const display = desktop.screen.matching(stage!.display.bounds);
      Object.assign(stage!, { display, slot: slotOn(display, 0) });
    }
    for (const display of desktop.screen.all()) relayout(display);
  });

  function startLife(card: Card): void {
    if (card.isClosed || card.isHovered || card.options.lifeMs === 0 || card.life) return;
    card.life = { since: clock.now(), cancel: clock.after(card.remainingMs, () => close(card, "expired")) };
    const page = card.stage?.window.current()?.page;
    if (page && !card.hasCountdown) pages.pushTo(page, members.onCountdown, card.remainingMs);
    card.hasCountdown = true;
  }

  function setHovered(card: Card, isHovered: boolean): void {
    if (card.isHovered === isHovered) return;
    card.isHovered = isHovered;
    startLife(card);
    if (!isHovered || !card.life) return;
    card.life.cancel();
    card.remainingMs = Math.max(
      LEAST_LIFE_AFTER_HOVER_MS,
      card.remainingMs - (clock.now() - card.life.since),
    );
    card.life = undefined;
  }

  function close(card: Card, reason: string): void {
    if (card.isClosed) return;
    card.isClosed = true;
    card.life?.cancel();
    cards = cards.filter((other) => other !== card);
    const { stage } = card;
    const finish = () => {
      if (stage) {
        putAway(stage.window);
        relayout(stage.display);
      }
      log(`[agent-notice] closed reason=${reason}`);
      card.options.onClose?.(reason);
    };
    if (!stage?.motion) finish();
    else stage.motion.glide(reducedMotion ? { opacity: 0 } : { shift: OUT_OF_SIGHT }, SLIDE_OUT_MS, finish);
  }

  function putAway(window: SmallWindow): void {
    window.hide();
    if (spare) window.release();
    else spare = window;
  }

  return {
    show(options) {
      const remainingMs = options.lifeMs ?? NOTICE_LIFE_MS;
      const card: Card = { options, remainingMs, isClosed: false, isHovered: false, hasCountdown: false };
      open(card).catch((error) => {
        host.errors.reportError("agent-notice", error);
        close(card, "failed");
      });
      return { close: (reason = "closed") => close(card, reason) };
    },

    prepare,

    closeAll() {
      for (const card of cards.splice(0)) {
        card.isClosed = true;
        card.life?.cancel();
        card.stage?.motion?.stop();
        card.stage?.window.hide();
      }
    },

    registerOperations(registry) {
      const withCard = (page: Page, act: (card: Card) => void) => {
        const card = cardOf(page);
        if (card) act(card);
      };
      registry.onNotice(members.press, ({ page }) => cardOf(page)?.options.onPress?.());
      registry.onNotice(members.dismiss, ({ page }) => withCard(page, (card) => close(card, "dismissed")));
      registry.onNotice(members.hover, ({ page }, inside) =>
        withCard(page, (card) => setHovered(card, inside === true)),
      );
      registry.onNotice(members.click, ({ page }) =>
        withCard(page, (card) => {
          close(card, "clicked");
          card.options.onClick?.();
        }),
      );
      registry.onNotice(members.setReducedMotion, (_, on) => {
        reducedMotion = on === true;
      });
    },
  };
}
