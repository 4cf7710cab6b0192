const resets: (() => void)[] = [];

/**
 * A record that belongs to the module that declares it, and lasts as long as the page. It is made here only so that
 * page tests, which share one page, can start every such record anew.
 */
export function ownState<State extends object>(create: () => State): State {
  const state = create();
  resets.push(() => Object.assign(state, create()));
  return state;
}

export function resetOwnStates(): void {
  for (const reset of resets) reset();
}
