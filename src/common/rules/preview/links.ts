/** Where the links inside a file on show lead. */

import { withoutLines } from "../answers/file-names.ts";

/** A relative link points beside the Markdown file, and not into the chat's folder. Any other stays as it is. */
export function markdownFileLink(link: string, sourcePath: string): string {
  const target = withoutLines(link);
  const line = link.trim().slice(target.length);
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
