/** Where the links inside a file on show lead. */

/** A relative link points beside the Markdown file, and not into the chat's folder. Any other stays as it is. */
export function markdownFileLink(link: string, sourcePath: string): string {
  const line = /:\d+(?:-\d+)?$/.exec(link)?.[0] ?? "";
  const target = link.slice(0, link.length - line.length);
  const source = sourcePath.replaceAll("\\", "/");
  if (!target || /^(?:[a-z][a-z\d+.-]*:|[/\\#]|~\/)/i.test(target) || !/^(?:[a-z]:)?\//i.test(source))
    return link;
  const [, root = "", rest = ""] = /^(\/\/[^/]+|[a-z]:|)\/(.*)$/is.exec(source) ?? [];
  const parts = rest.split("/").slice(0, -1);
  try {
    const path = target.replace(/[?#].*/, "").replaceAll(/%(?![\da-f]{2})/gi, "%25");
    for (const part of decodeURIComponent(path).split(/[/\\]/)) {
      if (part === "..") parts.pop();
      else if (part !== ".") parts.push(part);
    }
    return `${root}/${parts.join("/")}${line}`;
  } catch {
    return link;
  }
}
