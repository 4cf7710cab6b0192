/** The files that a path in an answer may mean, the one as written first. */
export function pathSpellings(path: string): string[] {
  const forms = [path, ...unescaped(path)];
  // macOS puts a narrow space before AM and PM in a screenshot's name, and agents write a plain one.
  const narrow = forms.map((form) => form.replaceAll(/(\.\d\d) ([AP]M)\b/g, "$1\u202F$2"));
  return [...new Set([...forms, ...narrow])];
}

/**
 * The path with its escapes undone: a plain Markdown link can't hold a space, so agents write "%20". A "%"
 * without digits is part of the name.
 */
function unescaped(path: string): string[] {
  try {
    const decoded = decodeURIComponent(path.replaceAll(/%(?![\da-f]{2})/gi, "%25"));
    return [...decoded].some((letter) => letter < " ") ? [] : [decoded];
  } catch {
    return [];
  }
}
