/** A reader who is this close to the end is kept at the end when new words come. */
const NEAR_END_PX = 60;
/** The player covers this much of the column's lower end. */
const PLAYER_PX = 80;

/** Where in a meeting the user reads. It moves nothing but the meeting's own column. */
export class ReadingPlace {
  readonly #column: HTMLElement;
  /** The newest words of a call stay in sight until the user scrolls away from them. */
  #isFollowing = true;

  constructor(column: HTMLElement) {
    this.#column = column;
    column.addEventListener("scroll", () => {
      const below = column.scrollHeight - column.clientHeight - column.scrollTop;
      this.#isFollowing = below < NEAR_END_PX;
    });
  }

  /** Another meeting is shown, and begins at its top. */
  reset(): void {
    this.#column.scrollTop = 0;
    this.#isFollowing = true;
  }

  followEnd(): void {
    if (this.#isFollowing) this.#column.scrollTop = this.#column.scrollHeight;
  }

  /** Scrolls to keep the turn in sight that is being heard. */
  follow(turn: HTMLElement): void {
    const view = this.#column.getBoundingClientRect();
    const { top, bottom } = turn.getBoundingClientRect();
    const margin = view.height * 0.2;
    const above = view.top + margin - top;
    const below = bottom - (view.bottom - margin - PLAYER_PX);
    if (above > 0) this.#column.scrollTop -= above;
    else if (below > 0) this.#column.scrollTop += below;
  }
}
