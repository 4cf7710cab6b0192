/** What a domain gives to a section of Settings. */
import type { Dashboard } from "./screen.ts";

/**
 * Builds the card with all its rows and their words, and leaves slow work to `show`. Every card is built when Settings
 * first opens, so that the rows of a section can be found before anybody has opened it.
 */
export type CreateCard = (dashboard: Dashboard) => SettingsCard;

export interface SettingsCard {
  /** A `group` of `settings-rows.ts`, or an element that holds several. */
  element: HTMLElement;
  /** Runs each time the card's section is opened or a search finds the card: the time to read what may have changed. */
  show?(): void;
  /** Runs when the section or the screen is left. */
  hide?(): void;
  /** `dashboard.appFeatures` has changed: the time to hide or show rows. It also runs once after the card is built. */
  featuresChanged?(): void;
}
