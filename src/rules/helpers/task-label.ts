const LABEL_CHARS = 60;

/** Empty for a name that is not worth saying: a longer one is a whole command line. */
export function taskLabel(name: string): string {
  const label = name.trim();
  return label.length <= LABEL_CHARS && !label.includes("\n") ? label : "";
}
