/** Makes a value on its first use. Callers that wait for `load` go on in the order in which they asked. */
export function onFirstUse<Value>(make: () => Promise<Value>) {
  let loading: Promise<Value> | undefined;
  const lazy = {
    loaded: undefined as Value | undefined,
    load: () => (loading ??= make().then((value) => (lazy.loaded = value))),
  };
  return lazy;
}
