/**
 * The window of the card with dictated words that found no text field, and of the notice that a word was
 * learnt. Its page draws both, and decides when they come and go. This module places the window and copies
 * the words.
 */

import { type CardPlacement, zpCard } from "../../common/contract/card.ts";
import type { BackendEvent, NoTargetReason } from "../../common/contract/records/backend.ts";
import { SMALL_WINDOWS } from "../../common/contract/small-windows.ts";
import { fieldsOf, numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { Rect } from "../../platform/desktop.ts";
import { activeDisplay } from "../base/displays.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import type { FocusHandBack } from "./focus-hand-back.ts";
import { displayOf, usableRect } from "./surfaces/placement.ts";

const { width: CARD_WIDTH, height: FIRST_HEIGHT } = SMALL_WINDOWS.card;
const { width: NOTICE_WIDTH, height: NOTICE_HEIGHT } = SMALL_WINDOWS["agent-notice"];
const LEAST_HEIGHT = 110;
const REASONS: readonly string[] = ["delivery_timeout", "permissions"] satisfies NoTargetReason[];

export interface DictationCard {
  hear(event: BackendEvent): void;
  isShown(): boolean;
  release(): void;
  registerOperations(registry: PageRegistry): void;
}

type CardHost = Pick<Host, "analytics" | "desktop" | "errors" | "smallWindow">;

export function createDictationCard(
  { analytics, desktop, errors, smallWindow }: CardHost,
  handBack: Pick<FocusHandBack, "cardShown" | "cardHidden">,
): DictationCard {
  const { clipboard, notifications, screen, windows } = desktop;
  const card = smallWindow("card");
  /** What analytics are told of the card's words, once, when the card has been shown. */
  let recovery: { reason: string; words: number; isCounted: boolean } | null = null;

  async function open(event: Extract<BackendEvent, { type: "no_target" | "dictionary_learned" }>) {
    // Where a card can show, its page draws the event. The page exists already, and hears the event once it
    // has loaded.
    if (await windows.canShowPanels()) return;
    if (event.type !== "no_target" || !textOf(event.text).trim()) return;
    offer(textOf(event.text).trim());
  }

  /**
   * Offers the words in a notification, which a click copies. The click also takes the notification away, so
   * it comes again if the words could not be copied.
   */
  function offer(text: string): void {
    notifications.show({ title: "No text field selected", body: `${text}\nClick to copy.` }, () =>
      clipboard.writeText(text).catch((error) => {
        errors.reportError("dictation-card", error);
        offer(text);
      }),
    );
  }

  async function place({ height, variant, anchor }: CardPlacement): Promise<Rect> {
    const frame = usableRect(anchor, { mayBeCaret: true });
    const { workArea } = (frame && displayOf(frame, screen)) || (await activeDisplay(screen));
    if (variant === "notice") {
      const x = workArea.x + workArea.width - NOTICE_WIDTH - 20;
      return { x: Math.round(x), y: workArea.y + 20, width: NOTICE_WIDTH, height: NOTICE_HEIGHT };
    }
    const wanted = Math.ceil(numberOf(height)) || FIRST_HEIGHT;
    const fitting = Math.max(LEAST_HEIGHT, Math.min(wanted, workArea.height - 40));
    return {
      x: Math.round(workArea.x + (workArea.width - CARD_WIDTH) / 2),
      // Over the pill.
      y: Math.max(workArea.y, Math.round(workArea.y + workArea.height - fitting - 72)),
      width: CARD_WIDTH,
      height: fitting,
    };
  }

  return {
    hear(event) {
      if (event.type !== "no_target" && event.type !== "dictionary_learned") return;
      if (event.type === "dictionary_learned" && event.showNotice === false) return;
      if (event.type === "no_target") {
        const reason = REASONS.includes(event.reason) ? event.reason : "failed";
        recovery = { reason, words: event.words, isCounted: false };
      }
      card.ensure();
      open(event).catch((error) => errors.reportError("dictation-card", error));
    },
    isShown: card.isShown,
    release: card.release,

    registerOperations(registry) {
      const { members } = zpCard;
      registry.onNotice(members.show, async (_, sent) => {
        const placement = fieldsOf(sent) as unknown as CardPlacement;
        handBack.cardShown();
        if (placement.variant === "notice") recovery = null;
        card.show(await place(placement));
        if (!recovery || recovery.isCounted) return;
        recovery.isCounted = true;
        analytics.track("dictation_recovery_shown", { reason: recovery.reason, words: recovery.words });
      });
      registry.onNotice(members.hide, () => {
        card.hide();
        handBack.cardHidden();
      });
      registry.handle(
        members.copy,
        async (_, sent) => {
          const text = textOf(sent);
          try {
            await clipboard.writeText(text);
          } catch (error) {
            errors.reportError("dictation-card", error);
            return { ok: false };
          }
          const words = text.split(/\s+/).filter(Boolean).length;
          if (recovery)
            analytics.track("dictation_recovery_used", { operation: "copy", words, success: true });
          return { ok: true };
        },
        { refused: { ok: false } },
      );
    },
  };
}
